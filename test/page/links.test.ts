import assert from "node:assert/strict";
import { test } from "node:test";
import "../../core/client/modules/ovtools/ovService/members.ts";
import { ovService } from "../../core/client/modules/ovtools/ovService/ovServices.ts";
import { markup, trusted } from "../../core/client/source/ui/markup.ts";

const title = "?specialOrvaneLinkTitle=";

/** Markup, and its links as "text" or "text > address". Everything else must stay unchanged. */
const cases: [html: string, ...links: string[]][] = [
  ["see http://example.com/a. Then (http://a.bb/x(1)), ok", "http://example.com/a", "http://a.bb/x(1)"],
  ["&lt;http://a.bb&gt; «http://c.dd» 前http://e.ee", "http://a.bb", "http://c.dd", "http://e.ee"],
  [
    "www.site.com:8080/x?a=1&amp;b=2, //cdn.site.com/x",
    "www.site.com:8080/x?a=1&amp;b=2 > http://www.site.com:8080/x?a=1&amp;b=2",
    "//cdn.site.com/x > https://cdn.site.com/x",
  ],
  ["ann@site.com! mailto:bo@site.com ann@site.local", "ann@site.com > mailto:ann@site.com", "mailto:bo@site.com"],
  ["site.com www.site.local mailto:www.site.ua xhttp://a.bb javascript:alert(1) foo://a.bb"],
  ["http://a.bb/%zz http://1.2.3.256 http://a.bb:99999 http://a..bb"],
  [
    "http://1.2.3.4:5/ http://[::1]:80/a https://пошта.укр/шлях",
    "http://1.2.3.4:5/",
    "http://[::1]:80/a",
    "https://пошта.укр/шлях",
  ],
  ["tel:+380501112233 geo:50.4,30.5 tel:me", "tel:+380501112233", "geo:50.4,30.5"],
  ["ftp://public ftp://personal_12 ftp://personal_", "ftp://public", "ftp://personal_12"],
  [`<a href='http://x.yy'>http://x.yy</a><b title="http://x.yy">http://z.yy</b>`, "http://z.yy"],
  [`<i title='it' x="> http://a.bb`, "http://a.bb"],
  ["5 < 6 http://a.bb/it&#39;s&#39;", "http://a.bb/it&#39;s"],
  ["http://srv.lan/my folder/report 2024.docx", "http://srv.lan/my folder/report 2024.docx"],
  ["http://srv.lan/my folder/report", "http://srv.lan/my"],
  [
    `local://srv/share/old files${title}My%20files~ and http://c.dd`,
    `local://srv/share/old files${title}My%20files~`,
    "http://c.dd",
  ],
  [`http://a.bb/x"onclick="y`, `http://a.bb/x"onclick="y > http://a.bb/x%22onclick=%22y`],
];

test("finds links in the text of markup, and changes nothing else", () => {
  for (const [html, ...expected] of cases) {
    const found: string[] = [];
    const result = ovService.ReplaceURLs(trusted(html), {
      callback: (text, href) => {
        found.push(text.text === href.text ? text.text : `${text} > ${href}`);
        return text;
      },
    });
    assert.deepEqual(found, expected, html);
    assert.equal(result.text, html);
  }
});

test("finds links quickly in long texts that are made to be slow", () => {
  const texts = ["a@", "a.", "(", "<a ", "http://a.bb/", "http://a.bb/ ", "://", `http://a.bb${title}x~`, "&gt;"];
  // In microseconds of CPU time, which other programs don't prolong.
  const begin = process.cpuUsage();
  for (const text of texts) ovService.ReplaceURLs(trusted(`http://a.bb/${text.repeat(50_000)}x.txt`));
  // An expression that backtracks at every character takes minutes.
  assert.ok(process.cpuUsage(begin).user < 20_000_000);
});

test("never turns names and texts of other people into markup", () => {
  const evil = `'"><img src=x onerror=alert(1)>`;
  const component = (head: string, value = "") => `\u0002${head}\u0003${value}\u0002`;
  const drawn = (text: string, name?: string) =>
    ovService.ReplaceURLs(ovService.replaceOvComponents(markup`${text}`, () => name)).text;

  const results = [
    drawn(component(`>12' onclick='alert(1)`, evil)),
    drawn(component(">12", "noname (12)"), evil),
    drawn(component(`A http://a.bb/${evil}`, evil)),
    drawn(component(`Ahttp://a.bb/`, evil)),
    drawn(component("F#BI", evil)),
    String(ovService.insertIco("fa-x", "", { title: evil })),
  ];
  for (const result of results) {
    assert.doesNotMatch(result, /<img/, result);
    // Tags have only the intended attributes, with foreign text inside their quotes.
    const tags = result.match(/<[a-z]+(\s+(uin|class|title|href)=("[^"]*"|'[^']*'))*>/g) ?? [];
    assert.equal(tags.length, result.match(/<[a-z]/g)?.length ?? 0, result);
  }
  assert.match(results[0] as string, /uin='12'/);
  assert.match(results[1] as string, /@&#39;&quot;&gt;&lt;img/);

  const link = ovService.splitOrvaneLink(`http://a.bb${title}%3Cimg%20src%3Dx%20onerror%3D%22x%22%3E~`);
  assert.equal(String(link?.title), "&lt;img src=x onerror=&quot;x&quot;&gt;");
});

test("reads the title and the address of a link", () => {
  const message = ovService.replaceOvComponents(trusted(`\u0002A\\\\srv\\share\u0003Звіт (2)\u0002`));
  const link = ovService.splitOrvaneLink(message);
  assert.deepEqual([link?.href, String(link?.title)], ["local://srv/share", "Звіт (2)"]);
  assert.equal(ovService.splitOrvaneLink("http://a.bb"), null);
});

test("builds an address with the session's identity for any file name", () => {
  const { pathname, searchParams } = new URL(ovService.getFileDownloadUrl("12ab", "Пісня #3?.mp3"));
  assert.equal(decodeURIComponent(pathname), "/files/12ab/Пісня #3?.mp3");
  assert.deepEqual([...searchParams.keys()], ["sid", "uin", "cid"]);
});
