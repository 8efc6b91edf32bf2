/**
 * Draws formatted text, which other clients write in a small tag language: "[p=center][font color=red
 * style=bi]Hi[/font]". Unknown tags are shown as text.
 */
import { escapeMarkup, limitCombiningMarks, Markup } from "../../../source/ui/markup.ts";

interface FormattedText {
  html: Markup;
  /** Whether the text has paragraphs. Their alignment needs the full width. */
  hasAlign: boolean;
}

const elements: Record<string, string> = { font: "span", p: "p" };

const isNumber = /^-?\d+(\.\d+)?$/;
export const isColor = /^[\w#(),.%]+$/;
const letterStyles: Record<string, string> = {
  b: "font-weight: bolder;",
  i: "font-style: italic;",
  u: "text-decoration: underline;",
  s: "text-decoration: line-through;",
};

/** Converts attributes to CSS. Invalid values are ignored. */
const styles: Record<string, (value: string) => string | false> = {
  indent: (value) => isNumber.test(value) && `text-indent: ${value}pt;`,
  // Colours are meant for a white page. The style sheet makes them readable on a dark one.
  color: (value) => isColor.test(value) && `--color: ${value};`,
  bg: (value) => isColor.test(value) && `--bg: ${value};`,
  style: (letters) => [...letters].map((letter) => letterStyles[letter] ?? "").join(" "),
  size: (value) => isNumber.test(value) && `font-size: ${Math.min(Math.max(12 + 2 * Number(value), 6), 72)}px;`,
};

/** More than any real text has. Each level makes the layout slower. */
const maxDepth = 100;

export function drawFormattedText(source: string): FormattedText {
  const open: string[] = [];
  let html = "";
  let hasAlign = false;
  const closeTo = (name: string) => {
    while (open.length) {
      const last = open.pop() as string;
      html += `</${elements[last]}>`;
      if (last === name) return;
    }
  };
  for (const piece of limitCombiningMarks(source).split(/(\[[^\]\n]+\])/)) {
    const [, slash, name = "", rest = ""] = /^\[(\/?)(\w*)([^\]\n]*)\]$/.exec(piece) ?? [];
    const fits = slash ? !rest && open.includes(name) : /^(?:[=\s]|$)/.test(rest) && open.length < maxDepth;
    const isTag = Object.hasOwn(elements, name) && fits;
    if (!isTag) {
      html += piece.replaceAll("<", "&lt;").replace(/\r?\n/g, "<br>");
    } else if (slash) {
      closeTo(name);
    } else {
      if (name === "p") {
        hasAlign = true;
        if (open.includes("p")) closeTo("p");
      }
      html += `<${elements[name]} style="${escapeMarkup(styleOf(name, rest))}">`;
      open.push(name);
    }
  }
  closeTo("");
  return { html: new Markup(html), hasAlign };
}

function styleOf(name: string, rest: string): string {
  const [parameter = "", ...attributes] = rest.split(/\s+/);
  const align = parameter.slice(1);
  const found = new Map<string, string>();
  for (const attribute of attributes) {
    const [key = "", value = ""] = attribute.split("=", 2);
    const style = Object.hasOwn(styles, key) && styles[key]?.(value);
    found.set(key, style || "");
  }
  const alignment = name === "p" && /^[a-z]+$/i.test(align) ? `text-align: ${align};` : "";
  return [alignment, ...found.values()].filter(Boolean).join(" ");
}
