import { extname } from "node:path";

/** Endings with which one of the systems runs a file, or lets it run something, when it is opened. */
const endings = new Set(
  `
  .accda .accde .action .ade .adp .app .appimage .appinstaller .applescript .application .appref-ms .appx .appxbundle
  .bash .bat .chm .cmd .com .command .cpl .csh .deb .deskthemepack .desktop .diagcab .diagpkg .dll .dmg .dqy .exe
  .fileloc .fish .flatpakref .gadget .grp .hlp .hta .img .inetloc .inf .ins .iqy .iso .isp .jar .jnlp .js .jse .kext
  .ksh .library-ms .lnk .mde .mobileconfig .mpkg .msc .msi .msix .msixbundle .msp .mst .ops .oqy .osax .pif .pkg .pl
  .ppkg .prefpane .printerexport .ps1 .ps1xml .psc1 .psm1 .py .pyc .pyw .pyz .pyzw .rb .rdp .reg .rpm .rqy .run .saver
  .scf .scpt .scptd .scr .sct .search-ms .searchconnector-ms .settingcontent-ms .sh .shb .shs .slk .snap .terminal
  .theme .themepack .tool .udl .url .vb .vbe .vbs .vhd .vhdx .vsto .webloc .website .wll .workflow .ws .wsb .wsc .wsf
  .wsh .xbap .xlam .xll .xnk .zsh
  `
    .trim()
    .split(/\s+/),
);

/** Whether opening the file may run what is in it, instead of showing it. */
export const isProgram = (path: string): boolean => endings.has(extname(path).toLowerCase());
