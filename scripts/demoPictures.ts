// node scripts/demoPictures.ts
// Renders the pictures of the demo's people and conversations into demo/pictures. The results are part of the
// repository, so this is only needed after a change here.
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { chromium } from "playwright-core";
import { findChromium } from "../shell/chromium.ts";

type Hair = "short" | "side" | "curly" | "long" | "bob" | "bun" | "tail" | "bald" | "cap" | "spiky";

interface Look {
  skin: string;
  hair: Hair;
  colour: string;
  shirt: string;
  back: string;
  with?: string;
}

const [pale, fair, warm, olive, brown, dark] = ["#f9dcc4", "#f3c9a5", "#e5b08a", "#cf9a6c", "#a8714a", "#7a4e32"];
const [black, chestnut, auburn, blond, grey, red] = ["#2b2523", "#5a3a28", "#7f4a2b", "#d9ab5f", "#a9a6a2", "#b5532c"];

const looks: Record<string, Look> = {
  ann: { skin: fair, hair: "long", colour: auburn, shirt: "#2f6f8f", back: "#cfe6ee" },
  boris: { skin: fair, hair: "short", colour: chestnut, shirt: "#39424e", back: "#dfe3d3", with: "beard" },
  olena: { skin: pale, hair: "bun", colour: blond, shirt: "#b6475c", back: "#f6dcd9" },
  maya: { skin: brown, hair: "curly", colour: black, shirt: "#e0a526", back: "#dcd6ee" },
  victor: { skin: pale, hair: "side", colour: grey, shirt: "#24344d", back: "#d5dde6", with: "glasses tie" },
  ingrid: { skin: pale, hair: "bob", colour: blond, shirt: "#4b7f52", back: "#e5ecd2" },
  tomas: { skin: warm, hair: "spiky", colour: black, shirt: "#d4643b", back: "#d2e8e3" },
  priya: { skin: olive, hair: "tail", colour: black, shirt: "#8d4a86", back: "#f3e2c7" },
  leo: { skin: dark, hair: "short", colour: black, shirt: "#3f8f86", back: "#f1d9c4", with: "glasses" },
  hanna: { skin: fair, hair: "long", colour: chestnut, shirt: "#5b6cb0", back: "#dbe1f4", with: "glasses" },
  samuel: { skin: brown, hair: "bald", colour: black, shirt: "#6f7d3a", back: "#e9e3cf", with: "beard" },
  chloe: { skin: pale, hair: "bob", colour: red, shirt: "#2a9d8f", back: "#fbe3cd" },
  noah: { skin: fair, hair: "cap", colour: "#33658a", shirt: "#888f99", back: "#dfeaf2" },
  emma: { skin: warm, hair: "tail", colour: auburn, shirt: "#c94f7c", back: "#f4dfe8" },
  dmytro: { skin: fair, hair: "side", colour: chestnut, shirt: "#1f6f54", back: "#d6e9dc" },
  iryna: { skin: pale, hair: "long", colour: black, shirt: "#a33b3b", back: "#eadbd6" },
  taras: { skin: warm, hair: "cap", colour: "#e08e2b", shirt: "#39507a", back: "#dde3ea", with: "beard" },
  sofiia: { skin: fair, hair: "bun", colour: chestnut, shirt: "#5f8f3e", back: "#e7efd8" },
  andrii: { skin: fair, hair: "short", colour: blond, shirt: "#7a5a9e", back: "#e6dff0" },
  kateryna: { skin: pale, hair: "curly", colour: red, shirt: "#305f72", back: "#d5e5ea" },
  mykola: { skin: warm, hair: "bald", colour: grey, shirt: "#54463a", back: "#ebe2d6", with: "glasses beard" },
  natalia: { skin: fair, hair: "bob", colour: grey, shirt: "#41729f", back: "#dce8f2", with: "glasses" },
  sergey: { skin: fair, hair: "spiky", colour: chestnut, shirt: "#b3872f", back: "#f2e8cf" },
  galina: { skin: pale, hair: "bun", colour: auburn, shirt: "#7c3f58", back: "#f0dde5", with: "glasses" },
};

function hairBehind({ hair, colour }: Look): string {
  const fill = `fill="${colour}"`;
  switch (hair) {
    case "long":
      return `<path d="M50 88 C42 30 158 30 150 88 L157 160 C140 172 60 172 43 160 Z" ${fill}/>`;
    case "bob":
      return `<path d="M48 92 C42 28 158 28 152 92 L152 124 C140 136 60 136 48 124 Z" ${fill}/>`;
    case "bun":
      return `<circle cx="100" cy="30" r="19" ${fill}/>`;
    case "tail":
      return `<path d="M140 62 C178 66 172 118 158 146 C150 122 150 100 138 92 Z" ${fill}/>`;
    case "curly":
      return [
        [58, 66],
        [52, 88],
        [56, 110],
        [142, 66],
        [148, 88],
        [144, 110],
        [76, 46],
        [100, 38],
        [124, 46],
      ]
        .map(([x, y]) => `<circle cx="${x}" cy="${y}" r="20" ${fill}/>`)
        .join("");
    default:
      return "";
  }
}

function hairInFront({ hair, colour }: Look): string {
  const fill = `fill="${colour}"`;
  switch (hair) {
    case "bald":
      return "";
    case "short":
      return `<path d="M59 90 C54 36 146 36 141 90 C137 72 130 66 122 64 C104 70 80 68 70 66 C64 70 61 78 59 90 Z" ${fill}/>`;
    case "side":
      return `<path d="M58 92 C50 34 148 28 142 92 C138 76 134 68 128 62 C106 66 84 64 74 54 C70 68 62 72 58 92 Z" ${fill}/>`;
    case "spiky":
      return `<path d="M59 88 L56 56 L70 60 L74 38 L90 50 L102 32 L113 50 L130 40 L131 60 L145 58 L141 88 C135 70 124 66 100 66 C76 66 65 70 59 88 Z" ${fill}/>`;
    case "cap":
      return `<path d="M57 74 C56 30 144 30 143 74 Z" ${fill}/><path d="M56 72 H160 C160 82 150 82 140 80 H56 Z" fill="#0003"/>`;
    case "curly":
      return [
        [70, 58],
        [86, 52],
        [104, 51],
        [122, 55],
        [134, 64],
      ]
        .map(([x, y]) => `<circle cx="${x}" cy="${y}" r="13" ${fill}/>`)
        .join("");
    default:
      return `<path d="M58 96 C52 34 148 34 142 96 C140 78 130 68 112 60 C98 74 72 76 58 96 Z" ${fill}/>`;
  }
}

function portrait(look: Look): string {
  const { skin, colour, shirt, back } = look;
  const extras = look.with ?? "";
  const beard = extras.includes("beard")
    ? `<path d="M60 96 C62 146 138 146 140 96 C134 112 122 110 100 110 C78 110 66 112 60 96 Z" fill="${look.hair === "cap" ? chestnut : colour}"/>`
    : "";
  const glasses = extras.includes("glasses")
    ? `<g fill="#fff3" stroke="#2d3138" stroke-width="3"><rect x="67" y="83" width="27" height="20" rx="8"/><rect x="106" y="83" width="27" height="20" rx="8"/><path d="M94 91 H106"/></g>`
    : "";
  const tie = extras.includes("tie") ? `<path d="M94 158 H106 L110 200 H90 Z" fill="#b23a48"/>` : "";
  return `<svg viewBox="0 0 200 200" xmlns="http://www.w3.org/2000/svg">
    <rect width="200" height="200" fill="${back}"/><circle cx="150" cy="52" r="78" fill="#fff4"/>
    ${hairBehind(look)}
    <path d="M22 204 C24 160 62 152 84 148 H116 C138 152 176 160 178 204 Z" fill="${shirt}"/>
    <path d="M82 120 H118 V150 C112 164 88 164 82 150 Z" fill="${skin}"/><path d="M82 132 C92 144 108 144 118 132 V138 C108 152 92 152 82 138 Z" fill="#0001"/>
    ${tie}
    <circle cx="58" cy="96" r="9" fill="${skin}"/><circle cx="142" cy="96" r="9" fill="${skin}"/>
    <ellipse cx="100" cy="92" rx="41" ry="46" fill="${skin}"/>
    ${beard}
    <g fill="#2d2a2a"><circle cx="81" cy="93" r="4.4"/><circle cx="119" cy="93" r="4.4"/></g>
    <g fill="none" stroke-linecap="round" stroke-width="3.4" stroke="#3a2f2c99"><path d="M72 80 Q81 75 89 79"/><path d="M111 79 Q119 75 128 80"/></g>
    <path d="M100 95 Q96 104 102 105" fill="none" stroke="#0003" stroke-width="3" stroke-linecap="round"/>
    <path d="M86 115 Q100 128 114 115 Z" fill="#fff" stroke="#8c4a42" stroke-width="2.6" stroke-linejoin="round"/>
    <g fill="#e8735a33"><circle cx="72" cy="107" r="8"/><circle cx="128" cy="107" r="8"/></g>
    ${hairInFront(look)}${glasses}
  </svg>`;
}

/** Floor plan for the conversation about moving to another office. */
function officePlan(): string {
  const desk = (x: number, y: number, taken: boolean) =>
    `<rect x="${x}" y="${y}" width="46" height="26" rx="4" fill="${taken ? "#7fb3a6" : "#f0c987"}"/><circle cx="${x + 23}" cy="${y + 38}" r="7" fill="#8a94a3"/>`;
  const desks = [0, 1, 2, 3, 4, 5, 6, 7].map((n) => desk(60 + (n % 4) * 66, 70 + Math.floor(n / 4) * 90, n % 3 !== 1));
  return `<svg viewBox="0 0 640 400" xmlns="http://www.w3.org/2000/svg" font-family="sans-serif" font-size="17" fill="#43505f">
    <rect width="640" height="400" fill="#f7f5f0"/>
    <g fill="#fff" stroke="#43505f" stroke-width="5"><rect x="30" y="30" width="580" height="340"/><path d="M345 30 V150 M345 210 V370 M345 235 H610 M30 250 H250" fill="none"/></g>
    ${desks.join("")}
    <ellipse cx="478" cy="130" rx="78" ry="36" fill="#d8b48a"/>${[410, 455, 500, 545].map((x) => `<circle cx="${x}" cy="76" r="10" fill="#8a94a3"/><circle cx="${x}" cy="184" r="10" fill="#8a94a3"/>`).join("")}
    <rect x="375" y="265" width="90" height="30" rx="5" fill="#b9c6d3"/><circle cx="530" cy="310" r="30" fill="#d8b48a"/>
    <circle cx="60" cy="340" r="16" fill="#7da26a"/><circle cx="585" cy="345" r="14" fill="#7da26a"/>
    <text x="60" y="300">Workshop</text><text x="430" y="136">Meeting room</text><text x="380" y="350">Kitchen</text>
  </svg>`;
}

/** Chart for the conversation about sales. */
function ordersChart(): string {
  const orders = [42, 48, 45, 61, 74, 88];
  const bars = orders.map((count, month) => {
    const [x, height] = [92 + month * 86, count * 2.7];
    return `<rect x="${x}" y="${330 - height}" width="52" height="${height}" rx="6" fill="${month > 2 ? "#2f8f83" : "#9cc7bf"}"/>
      <text x="${x + 26}" y="${320 - height}" text-anchor="middle">${count}</text><text x="${x + 26}" y="356" text-anchor="middle">${"JFMAMJ"[month]}</text>`;
  });
  return `<svg viewBox="0 0 640 400" xmlns="http://www.w3.org/2000/svg" font-family="sans-serif" font-size="18" fill="#43505f">
    <rect width="640" height="400" fill="#fff"/><text x="60" y="44" font-size="24" font-weight="600">Orders per month</text>
    <path d="M60 330 H610 M60 249 H610 M60 168 H610 M60 87 H610" stroke="#e3e6ea" stroke-width="2"/>${bars.join("")}
  </svg>`;
}

const browser = await chromium.launch({ executablePath: findChromium(), args: ["--no-sandbox"] });
const page = await browser.newPage();
async function draw(name: string, svg: string, width: number, height: number, quality: number): Promise<void> {
  await page.setViewportSize({ width, height });
  await page.setContent(`<style>body{margin:0}svg{display:block;width:${width}px;height:${height}px}</style>${svg}`);
  await writeFile(
    join(import.meta.dirname, "../demo/pictures", `${name}.jpg`),
    await page.screenshot({ type: "jpeg", quality }),
  );
}
for (const [login, look] of Object.entries(looks)) await draw(login, portrait(look), 135, 135, 82);
await draw("office-plan", officePlan(), 640, 400, 72);
await draw("orders", ordersChart(), 640, 400, 72);
await browser.close();
