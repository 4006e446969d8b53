import type { SheetOffer } from './sheet-offer.ts';
import './config.ts';

declare module './config.ts' {
  interface ConfigKeys {
    /** False lets the close button quit the app; it stays in the menu bar or tray otherwise. */
    keepRunning?: boolean;
    /** The shortcut that opens the search from anywhere, as in "Alt+Space"; false turns it off. */
    quickFindHotkey?: string | false;
  }
}

export interface Zoom {
  /** The factor in force. */
  factor: number;
  /** What suits the screen when nobody chose. */
  fit: number;
  chosen: boolean;
}

/** What a website looks like, as the browser worked it out. Colours and fonts are CSS text. */
export interface PageFacts {
  title: string;
  bg: string;
  text: string;
  font: string;
  docHeight: number;
  /** The background and the height of each band of the page that has a colour of its own. */
  sections: [color: string, height: number][];
  /** The height in all of the bands that set light text on a picture. */
  darkRun: number;
  headerBg: string;
  headerText: string;
  footerBg: string;
  link: string;
  heading?: { color: string; font: string; weight: string; upper: boolean };
  button?: { bg: string; text: string; radius: number };
  /** Background paints of the largest bands. */
  art: string[];
  logo: string;
}

export type SiteLook = { ok: true; raw: PageFacts; url: string } | { ok: false; cancelled: true } | { ok: false; error: string };

/** What the desktop shell puts on `window` of the app's pages. In a plain browser none of it is there. */
export interface ShellBridge {
  zvQuitApp(): Promise<void>;
  /** Brings this window to the front of everything. */
  zvFocusSelf(): Promise<void>;
  /** Tells which panel this secondary window shows now, so that it comes back on it. */
  zvWinPanel(panel: string): Promise<void>;
  /** Makes the drag that has just begun one of a file that the server has staged, for other apps to take. */
  zvDragFile(path: string): Promise<void>;
  /** Where a dropped or chosen file lies on this computer; empty for one that is no file there. Asks nothing of the shell. */
  zvPathForFile?(file: Blob): string;
  zvZoomGet(): Promise<Zoom & { platform: string }>;
  zvZoomSet(factor: number | 'fit'): Promise<Zoom>;
  /** Opens the site in a window of its own, and gives its look once the user takes it. */
  zvSiteLook(address: string): Promise<SiteLook>;
}

export type ShellMessage =
  | 'zv:quit-app'
  | 'zv:focus-self'
  | 'zv:win-panel'
  | 'zv:drag-file'
  | 'zv:zoom-get'
  | 'zv:zoom-set'
  | `zv:touch-id-${'status' | 'enroll' | 'unlock'}`
  | 'zv:site-look';
/** The methods of `zvTouchId`, which is there only on a computer with a fingerprint reader. */
export const touchIdMessages: Record<string, ShellMessage> = {
  'zvTouchId.status': 'zv:touch-id-status',
  'zvTouchId.enroll': 'zv:touch-id-enroll',
  'zvTouchId.unlock': 'zv:touch-id-unlock',
};
/** The message that each function of the bridge sends to the shell. */
export const shellMessages: Record<Exclude<keyof ShellBridge, 'zvPathForFile'>, ShellMessage> = {
  zvQuitApp: 'zv:quit-app',
  zvFocusSelf: 'zv:focus-self',
  zvWinPanel: 'zv:win-panel',
  zvDragFile: 'zv:drag-file',
  zvZoomGet: 'zv:zoom-get',
  zvZoomSet: 'zv:zoom-set',
  zvSiteLook: 'zv:site-look',
};

/** What the server may post to the shell, on `process.parentPort`. */
export type ToShell = { __zvListens: 1 } | { __zvQuit: 1 } | { __zvSheet: SheetOffer } | { __zvAskScreen: 1 } | PrintRequest;

/** Asks for an address as a PDF; answered once, with the same id. */
export interface PrintRequest {
  __zvPdf: 1;
  id: string;
  address: string;
}
/** What the shell may post to the server. */
export interface FromShell {
  __zvPdfResult: true;
  id: string;
  ok: boolean;
  base64?: string;
  error?: string;
}
