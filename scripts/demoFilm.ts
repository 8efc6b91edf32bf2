// node scripts/demoFilm.ts
// Renders the demo's video of a rocking chair into demo/pictures. The result is part of the repository, so this is only
// needed after a change here. Requires ffmpeg.
import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { chromium } from "playwright-core";
import { findChromium } from "../shell/chromium.ts";

const [width, height, rate, seconds] = [480, 270, 15, 8];
const swing = 2; // seconds there and back

function frame(time: number): string {
  const turn = Math.sin((2 * Math.PI * time) / swing) * 13 * Math.exp(-time / 7);
  const wood = (path: string, thick: number) =>
    `<path d="${path}" fill="none" stroke="#b9793f" stroke-width="${thick}" stroke-linecap="round"/>`;
  return `<svg viewBox="0 0 480 270" xmlns="http://www.w3.org/2000/svg" font-family="sans-serif">
    <rect width="480" height="270" fill="#eee7da"/><rect y="214" width="480" height="56" fill="#d9c7a8"/>
    <rect x="318" y="34" width="112" height="92" rx="4" fill="#bfdce6" stroke="#fff" stroke-width="8"/>
    <path d="M374 38 V122 M322 80 H426" stroke="#fff" stroke-width="5"/>
    <path d="M70 64 h110 M70 100 h110" stroke="#a8815a" stroke-width="7"/>
    <g fill="#2f8f83"><rect x="80" y="38" width="13" height="23"/><rect x="97" y="32" width="11" height="29"/></g>
    <circle cx="148" cy="86" r="11" fill="#d4643b"/>
    <ellipse cx="${232 + turn}" cy="222" rx="86" ry="7" fill="#0002"/>
    <g transform="translate(40 0) rotate(${turn} 195 218)">
      ${wood("M116 196 Q195 238 282 190", 9)}${wood("M160 208 L172 148 L148 52", 8)}${wood("M236 206 L240 148", 8)}
      ${wood("M166 150 H246", 13)}${wood("M160 112 H232 V148", 6)}
    </g>
    <text x="20" y="252" font-size="15" fill="#6b5a43">Trial no. 3: ${time.toFixed(1)} s</text>
  </svg>`;
}

const folder = mkdtempSync(join(tmpdir(), "orvane-film-"));
const browser = await chromium.launch({ executablePath: findChromium(), args: ["--no-sandbox"] });
const page = await browser.newPage({ viewport: { width, height } });
for (let n = 0; n < seconds * rate; n++) {
  await page.setContent(`<style>body{margin:0}svg{display:block;width:${width}px}</style>${frame(n / rate)}`);
  writeFileSync(join(folder, `${String(n).padStart(4, "0")}.png`), await page.screenshot());
}
await browser.close();
// A quiet creak at both ends of the swing.
const creak = `0.25*sin(2*PI*(140+30*sin(40*t))*t)*exp(-18*mod(t+0.5\\,${swing / 2}))*exp(-t/5)`;
execFileSync("ffmpeg", [
  ...["-y", "-loglevel", "error", "-framerate", `${rate}`, "-i", join(folder, "%04d.png")],
  ...["-f", "lavfi", "-i", `aevalsrc=${creak}:s=24000:d=${seconds}`],
  ...["-c:v", "libvpx-vp9", "-b:v", "0", "-crf", "40", "-pix_fmt", "yuv420p", "-c:a", "libopus", "-b:a", "24k"],
  join(import.meta.dirname, "../demo/pictures/rocking-chair.webm"),
]);
rmSync(folder, { recursive: true });
