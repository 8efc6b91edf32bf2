/** TABLE: draws a grid of cells with formatted text. */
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

/** The maximum of rows and of columns. Larger numbers are mistakes or attacks. */
const maxRowsOrColumns = 500;
const maxCells = 10_000;
/** A table with more text is shown as plain text, one part at a time. */
const maxTextLength = 100_000;

const isLength = /^\d+(\.\d+)?([a-z]+|%)?$/i;
const isWord = /^[a-z-]+$/i;

export const drawTable: Drawer = ({ Msg }) => {
  const table = readTable(Msg);
  if (!table) throw new Error("A table without a body");
  const length = table.Cells.reduce((sum, { Text }) => sum + Text.length, 0);
  if (length > maxTextLength) return { html: drawPlainText(asText(table)) };
  const columns = Math.min(Math.trunc(table.Cols) || 1, maxRowsOrColumns);
  const rows = Math.min(Math.trunc(table.Rows), maxRowsOrColumns, Math.trunc(maxCells / columns));
  // Each position is empty, has a cell, or (null) is covered by a cell that spans it.
  const grid = Array.from({ length: rows }, () => Array<Markup | null>(columns).fill(empty));
  for (const cell of table.Cells) {
    const row = grid[cell.Row];
    if (row?.[cell.Col] === empty) row[cell.Col] = drawCell(cell, reserveSpan(grid, cell));
  }
  const lines = grid.map((row) => markup`<tr>${row}</tr>`);
  return { html: markup`<table class="intextTable"${tableStyle(table)}>${lines}</table>`, isWide: true, isBlock: true };
};

/** One line per row with tabs between the cells, as spreadsheets expect it. */
function asText({ Cells }: TableBody): string {
  const rows = Map.groupBy(Cells, ({ Row }) => Row);
  return [...rows.values()].map((row) => row.map(({ Text }) => Text).join("\t")).join("\r\n");
}

const empty = markup`<td>&nbsp;</td>`;

/**
 * Reserves the positions that a cell spans, as far as they are free. Overlapping cells would make the layout extremely
 * slow.
 */
function reserveSpan(grid: (Markup | null)[][], { Row, Col, RowSpan, ColSpan }: Cell): Span {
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
