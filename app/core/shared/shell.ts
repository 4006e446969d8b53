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

export type SiteLook =
  | { ok: true; raw: Record<string, unknown>; url: string }
  | { ok: false; cancelled: true }
  | { ok: false; error: string };

/** What the desktop shell puts on `window` of the app's pages. In a plain browser none of it is there. */
export interface ShellBridge {
  zvQuitApp(): Promise<void>;
  /** Brings this window to the front of everything. */
  zvFocusSelf(): Promise<void>;
  /** Tells which panel this secondary window shows now, so that it comes back on it. */
  zvWinPanel(panel: string): Promise<void>;
  zvZoomGet(): Promise<Zoom & { platform: string }>;
  zvZoomSet(factor: number | 'fit'): Promise<Zoom>;
  /** Opens the site in a window of its own, and gives its look once the user takes it. */
  zvSiteLook(address: string): Promise<SiteLook>;
}

export type ShellMessage = 'zv:quit-app' | 'zv:focus-self' | 'zv:win-panel' | 'zv:zoom-get' | 'zv:zoom-set' | 'zv:site-look';
/** The message that each function of the bridge sends to the shell. */
export const shellMessages: Record<keyof ShellBridge, ShellMessage> = {
  zvQuitApp: 'zv:quit-app',
  zvFocusSelf: 'zv:focus-self',
  zvWinPanel: 'zv:win-panel',
  zvZoomGet: 'zv:zoom-get',
  zvZoomSet: 'zv:zoom-set',
  zvSiteLook: 'zv:site-look',
};

/** A spreadsheet that looks like a list of companies or people. */
export interface SheetOffer {
  id: string;
  name: string;
  kind: 'companies' | 'people' | 'both';
  companies: number;
  people: number;
  newCompanies: number;
  newPeople: number;
  /** A few names from the sheet. */
  sample?: string[];
}

/** What the server may post to the shell, on `process.parentPort`. */
export type ToShell = { __zvQuit: 1 } | { __zvSheet: SheetOffer };

/** How the server ends when a live one holds its port. The shell takes any other end that it didn't ask for as a crash. */
export const portTakenExit = 98;
