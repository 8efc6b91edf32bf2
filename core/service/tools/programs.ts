import { extname } from "node:path";

/** Extensions of files that run code when they are opened, on any of the systems. */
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

/** Whether opening the file may run code in it instead of showing it. */
export const isProgram = (path: string): boolean => endings.has(extname(path).toLowerCase());
