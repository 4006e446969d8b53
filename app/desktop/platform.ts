import type { EventEmitter } from 'node:events';
import type { Readable } from 'node:stream';
import type { FromShell, ShellMessage } from '#core/shared/shell.ts';

/** In screen pixels. */
export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface WindowLook {
  /** 1100 × 800 when absent, or what the page asked for. */
  width?: number;
  height?: number;
  /** Centred when there is no place. */
  x?: number;
  y?: number;
  minWidth?: number;
  minHeight?: number;
  maximized?: boolean;
  fullscreen?: boolean;
  /** Stays, whatever the page calls itself. */
  title?: string;
  /** A fixed box without a title bar. */
  frameless?: boolean;
  /** Whether the page may speak to the shell. */
  bridge?: boolean;
}

export const usualSize: { width: number; height: number } = { width: 1100, height: 800 };

export interface WindowPlan extends WindowLook {
  address: string;
  /** The app's own session when absent. */
  session?: WebSession;
  parent?: ShellWindow;
  /** Asked when the user closes the window; false keeps it. */
  mayClose?(): boolean;
}

export interface WindowEvents {
  /** The document is there, has finished loading, or moved within itself. */
  turned: [];
  loaded: [];
  /** The server of this address could not be reached. */
  failed: [address: string];
  /** The process behind its page ended by itself, and left it blank. */
  crashed: [];
  /** Moved or resized. */
  placed: [];
  closed: [];
  /** The control key and the wheel ask for a step. */
  zoomed: [direction: 'in' | 'out'];
  /** A line that the page wrote to its console. */
  said: [text: string];
}

/** A window, from its opening to its end; what it is asked after that does nothing. */
export interface ShellWindow {
  readonly events: EventEmitter<WindowEvents>;
  readonly session: WebSession;
  isOpen(): boolean;
  isVisible(): boolean;
  isFocused(): boolean;
  isMaximized(): boolean;
  isFullscreen(): boolean;
  bounds(): Rectangle;
  /** Its place when neither maximized nor full screen, where the system tells it. */
  normalBounds(): Rectangle | undefined;
  address(): string;
  /** The number of pages it has shown. */
  pages(): number;
  load(address: string): void;
  /** Runs code in the page once its document is ready, as if the user had asked for it. */
  run(code: string): Promise<unknown>;
  download(address: string): void;
  /** Hands a file to the drag that has begun in the page; absent where windows can't. */
  dragFile?(path: string, icon: string): void;
  setZoom(factor: number): void;
  /** Shows it, also from a minimized or hidden state, with the focus. */
  raise(): void;
  hide(): void;
  leaveFullscreen(): Promise<void>;
  /** As the close button does it. */
  close(): void;
  /** Closes it without asking. */
  destroy(): void;
}

/** A request on its way out, and who makes it. */
export interface PageRequest {
  referrer: string;
  /** The address of the window's page; absent when the page is gone, or when none made the request. */
  page?: string;
  /** The address of the frame within that page, where it is known. */
  frame?: string;
}

export interface OpenRequest {
  address: string;
  frameName: string;
  from: ShellWindow;
}

/** What the pages of a session may do. Whatever has no rule is refused. */
export interface SessionRules {
  /** The look of the window that a page gets for an address; nothing when it gets none. */
  open(asked: OpenRequest): WindowLook | undefined;
  mayLoad(window: ShellWindow, address: string): boolean;
  permits(permission: string, pageAddress: string): boolean;
  /** A download starts; false cancels it. The window is absent when it is gone. */
  download(window: ShellWindow | undefined): boolean;
}

export interface WebSession {
  govern(rules: SessionRules): void;
  /** Sets headers on the requests to these origins, and on no other. */
  addHeaders(origins: string[], headersFor: (request: PageRequest) => Record<string, string> | undefined): void;
}

/** Who sent a message: a window's own page, never a frame in it. */
export interface Asker {
  window: ShellWindow;
  /** Of the page, at the moment it asked. */
  address: string;
}

export interface Child {
  readonly pid: number | undefined;
  readonly output: Readable;
  readonly errors: Readable;
  readonly events: EventEmitter<{ message: [unknown]; exit: [code: number | null] }>;
  tell(message: FromShell): void;
  /** Asks it to end; a busy process may not hear it. */
  ask(): void;
}

export interface MenuItem {
  label?: string;
  type?: 'separator' | 'submenu';
  /** An entry that the system knows and names itself: copy, paste, minimize. */
  role?: 'appMenu' | 'fileMenu' | 'editMenu' | 'windowMenu' | 'reload' | 'toggleDevTools';
  accelerator?: string;
  enabled?: boolean;
  /** False for an entry that only lends its keys. */
  visible?: boolean;
  submenu?: MenuItem[];
  click?(): void;
}

export interface TrayPlan {
  /** Files to try in this order. */
  icons: string[];
  tooltip: string;
  menu(): Promise<MenuItem[]>;
}

export interface Notice {
  title: string;
  subtitle?: string;
  body: string;
  silent?: boolean;
  button?: string;
  closeButton?: string;
  pressed?(): void;
}

export interface Question {
  kind: 'info' | 'error';
  title?: string;
  message: string;
  detail: string;
  /** The first is the default, the last the way out. */
  buttons?: string[];
  /** The index of another way out. */
  wayOut?: number;
}

export interface Updater {
  readonly events: EventEmitter<{ available: [version: string]; none: []; downloaded: [version: string | undefined]; error: [Error] }>;
  /** Downloads newer versions by itself, and installs them when the app ends. */
  workAlone(): void;
  check(): Promise<unknown>;
  restart(): void;
}

/** The computer's fingerprint reader, and its keychain. */
export interface Fingerprints {
  /** False when the user cancels, or is not recognised. */
  prompt(reason: string): Promise<boolean>;
  seal(text: string): Buffer;
  open(sealed: Buffer): string;
}

export interface Picture {
  png: Uint8Array;
  width: number;
  height: number;
}

/** What is on the screen beside the app's own windows. */
export interface Screen {
  /** The system's word for the access to it: `granted`, or why there is none. */
  access(): string;
  /** Has the system ask the user for it, or shows where it is given. It takes effect at the next start. */
  requestAccess(): void;
  /** Every window with its title, and with a picture that fits into `size` when that is given. */
  windows(size?: { width: number; height: number }): Promise<{ id: string; title: string; picture?: Picture }[]>;
}

export interface QuitWork {
  /** Until it answers, all goes on as it was; false leaves it so. */
  mayQuit(): Promise<boolean>;
  begins(): void;
  ends(): Promise<void>;
}

/** What the shell needs of the program that shows its windows. */
export interface Platform {
  readonly os: NodeJS.Platform;
  /** The app's version. */
  readonly version: string;
  /** The folder of this user's own files. */
  readonly dataDir: string;
  readonly session: WebSession;
  /** Absent unless the app is installed. */
  readonly updater?: Updater;
  /** Absent where the computer has none. */
  readonly fingerprints?: Fingerprints | undefined;
  /** Absent where it can't be looked at. */
  readonly screen?: Screen | undefined;

  open(plan: WindowPlan): ShellWindow;
  windows(): ShellWindow[];
  /** Called for every new window, those that pages open included. */
  onWindow(listener: (window: ShellWindow) => void): void;
  /** A session in memory that shares nothing with any other. */
  privateSession(name: string): WebSession;
  answer(message: ShellMessage, work: (asker: Asker, argument: unknown) => unknown): void;
  /** The part of each display that windows may take. */
  workAreas(): Rectangle[];

  startChild(script: string, environment: Record<string, string>): Child;
  openOutside(address: string): void;
  /** Gives an address as a PDF; absent where windows can't print unseen. */
  print?(address: string): Promise<Uint8Array>;

  /** It can show no icon at all, which is known before the server starts. */
  noTray?: true;
  /** Whether its icon shows. */
  showTray(plan: TrayPlan): boolean;
  showMenu(items: MenuItem[]): void;
  /** False when the shortcut is taken. */
  registerShortcut(keys: string, pressed: () => void): boolean;
  /** False when the system shows none. */
  notify(notice: Notice): boolean;
  /** The index of the pressed button. */
  ask(question: Question): Promise<number>;
  /** Shows or hides the app's sign in the dock, where there is one. */
  showInDock(shown: boolean): void;
  /** Puts the app in front of other apps. */
  bringForward(): void;
  /** The user starts the app again, or opens a link or a file with it. */
  onOpen(listener: (what?: string) => void): void;

  /**
   * Ends the app, once `mayQuit` agrees: `begins` runs while all windows stand, then they close, and `ends` is awaited.
   * An app that is made to end `at once` asks nobody.
   */
  quit(how?: 'at once'): void;
  onQuit(work: QuitWork): void;
}
