/** The worker of codeColors.ts. It detects the language by trying all of them, which is slow. */
import hljs from "highlight.js/lib/core";
import bash from "highlight.js/lib/languages/bash";
import cpp from "highlight.js/lib/languages/cpp";
import csharp from "highlight.js/lib/languages/csharp";
import css from "highlight.js/lib/languages/css";
import delphi from "highlight.js/lib/languages/delphi";
import ini from "highlight.js/lib/languages/ini";
import java from "highlight.js/lib/languages/java";
import javascript from "highlight.js/lib/languages/javascript";
import json from "highlight.js/lib/languages/json";
import php from "highlight.js/lib/languages/php";
import powershell from "highlight.js/lib/languages/powershell";
import python from "highlight.js/lib/languages/python";
import sql from "highlight.js/lib/languages/sql";
import xml from "highlight.js/lib/languages/xml";

const languages = {
  bash,
  cpp,
  csharp,
  css,
  delphi,
  ini,
  java,
  javascript,
  json,
  php,
  powershell,
  python,
  sql,
  xml,
};
for (const [name, language] of Object.entries(languages)) hljs.registerLanguage(name, language);

addEventListener("message", ({ data, ports: [answer] }: MessageEvent<string>) => {
  answer?.postMessage(hljs.highlightAuto(data).value);
});
