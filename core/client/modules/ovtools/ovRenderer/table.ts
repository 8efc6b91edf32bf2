/** TABLE: a grid of cells with formatted texts. */
import { type Markup, markup, trusted } from "../../../source/ui/markup.ts";
import type { Drawer } from "./drawing.ts";
import { drawFormattedText, isColor } from "./formattedText.ts";
import { readTable, type TableBody } from "./messageBodies.ts";
import { drawPlainText } from "./textMarkup.ts";

type Cell = TableBody["Cells"][number];

interface Span {
  rows: number;
  columns: number;
}

/** More than anybody reads in a message; larger numbers are a mistake, or worse. */
const largest = 500;
const mostPlaces = 10_000;
/** A table with more text than this is shown without its grid, a part at a time. */
const mostText = 100_000;

const isLength = /^\d+(\.\d+)?([a-z]+|%)?$/i;
const isWord = /^[a-z-]+$/i;

export const drawTable: Drawer = ({ Msg }) => {
  const table = readTable(Msg);
  if (!table) throw new Error("A table without a body");
  const length = table.Cells.reduce((sum, { Text }) => sum + Text.length, 0);
  if (length > mostText) return { html: drawPlainText(asText(table)) };
  const columns = Math.min(Math.trunc(table.Cols) || 1, largest);
  const rows = Math.min(Math.trunc(table.Rows), largest, Math.trunc(mostPlaces / columns));
  // A place is empty, holds a cell, or is covered by a neighbour's.
  const grid = Array.from({ length: rows }, () => Array<Markup | null>(columns).fill(empty));
  for (const cell of table.Cells) {
    const row = grid[cell.Row];
    if (row?.[cell.Col] === empty) row[cell.Col] = drawCell(cell, cover(grid, cell));
  }
  const lines = grid.map((row) => markup`<tr>${row}</tr>`);
  return { html: markup`<table class="intextTable"${tableStyle(table)}>${lines}</table>`, isWide: true, isBlock: true };
};

/** A line for each row, as spreadsheets take it. */
function asText({ Cells }: TableBody): string {
  const rows = Map.groupBy(Cells, ({ Row }) => Row);
  return [...rows.values()].map((row) => row.map(({ Text }) => Text).join("\t")).join("\r\n");
}

const empty = markup`<td>&nbsp;</td>`;

/** A cell takes the places that it spans as far as they are free: browsers need ages for cells that lie over each other. */
function cover(grid: (Markup | null)[][], { Row, Col, RowSpan, ColSpan }: Cell): Span {
  const isFree = (row: number, column: number) => grid[row]?.[column] === empty;
  let columns = 1;
  while (columns < ColSpan && isFree(Row, Col + columns)) columns++;
  const places = Array.from({ length: columns }, (_, index) => Col + index);
  let rows = 1;
  while (rows < RowSpan && places.every((column) => isFree(Row + rows, column))) rows++;
  for (const row of grid.slice(Row, Row + rows)) row.fill(null, Col, Col + columns);
  return { rows, columns };
}

function drawCell({ Text, Color, Width }: Cell, span: Span): Markup {
  const { html } = drawFormattedText(Text);
  const columns = span.columns > 1 && markup` colspan="${span.columns}"`;
  const rows = span.rows > 1 && markup` rowspan="${span.rows}"`;
  const style = [isColor.test(Color) && `--bg: ${Color};`, Width > 0 && `width: ${Width}px;`];
  return markup`<td${columns}${rows}${styled(style)}>${html.text ? html : trusted("&nbsp;")}</td>`;
}

function tableStyle({ Width, Color, CellVAlign, CellHAlign, CellBorderColor }: TableBody): Markup | false {
  return styled([
    isLength.test(Width) && `width: ${Width};`,
    isColor.test(Color) && `--bg: ${Color};`,
    isWord.test(CellVAlign) && `vertical-align: ${CellVAlign};`,
    isWord.test(CellHAlign) && `text-align: ${CellHAlign};`,
    isColor.test(CellBorderColor) && `--line: ${CellBorderColor};`,
  ]);
}

function styled(declarations: (string | false)[]): Markup | false {
  const style = declarations.filter(Boolean).join(" ");
  return style !== "" && markup` style="${style}"`;
}
