import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';

/** A program of the machine's own, which no npm package brings. */
export interface Program {
  name: string;
  /** Names it may have on the PATH, and whole paths where it may lie beside it. */
  places: string[];
  /** Names the program itself, in place of a search. */
  variable?: string;
  debian: string;
  brew: string;
}

export const chromium: Program = {
  name: 'Chromium',
  places: [
    'chromium',
    'chromium-browser',
    'google-chrome',
    'google-chrome-stable',
    'microsoft-edge',
    '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
    '/Applications/Chromium.app/Contents/MacOS/Chromium',
    '/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
    'C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe',
    'C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe',
  ],
  variable: 'CHROMIUM',
  debian: 'chromium',
  brew: '--cask chromium',
};

function runs(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

/** The whole path of the first of these that runs here. */
export function findOnPath(...places: string[]): string | undefined {
  const folders = (process.env['PATH'] ?? '').split(delimiter);
  return places.flatMap((place) => (/[\\/]/.test(place) ? place : folders.map((folder) => join(folder, place)))).find(runs);
}

export function findProgram({ places, variable }: Program): string | undefined {
  return (variable && process.env[variable]) || findOnPath(...places);
}
