import { extname } from "node:path";

/** Endings with which one of the systems runs a file, or lets it run something, when it is opened. */
const endings = new Set(
  `
  .app .appimage .appref-ms .application .bat .chm .cmd .com .command .cpl .deb .desktop .dll .dmg .exe .gadget .hta
  .inf .iqy .jar .jnlp .js .jse .ksh .lnk .msc .msi .msix .msp .mst .pif .pkg .ps1 .ps1xml .psc1 .psm1 .py .pyw .rdp
  .reg .rpm .run .scf .scpt .scr .sct .settingcontent-ms .sh .slk .terminal .tool .url .vb .vbe .vbs .workflow .ws .wsc
  .wsf .wsh .xbap .xll
  `
    .trim()
    .split(/\s+/),
);

/** Whether opening the file may run what is in it, instead of showing it. */
export const isProgram = (path: string): boolean => endings.has(extname(path).toLowerCase());
