import { join } from 'node:path';
import { readJson, writeJson } from './json-file.ts';
import type { Rectangle, ShellWindow } from './platform.ts';

export const leastSize: { width: number; height: number } = { width: 980, height: 640 };

export interface WindowState {
  maximized: boolean;
  fullscreen: boolean;
  /** Its place when neither. */
  bounds?: Rectangle;
}

const fileIn = (dataDir: string): string => join(dataDir, 'window-state.json');

/** Where the main window was; without its place when no display shows that any more. */
export function loadWinState(dataDir: string, workAreas: Rectangle[]): WindowState | null {
  const saved = readState(dataDir);
  if (!saved) return null;
  const { maximized, fullscreen, bounds } = saved;
  if (isRectangle(bounds) && isLargeEnough(bounds) && isOnScreen(bounds, workAreas)) return saved;
  return maximized || fullscreen ? { maximized: Boolean(maximized), fullscreen: Boolean(fullscreen) } : null;
}

export function saveWinState(dataDir: string, window: ShellWindow): void {
  if (!window.isOpen()) return;
  const fullscreen = window.isFullscreen();
  const maximized = window.isMaximized() && !fullscreen;
  const normal = window.normalBounds();
  const now = maximized || fullscreen ? readState(dataDir)?.bounds : window.bounds();
  const bounds = normal && isLargeEnough(normal) ? normal : now;
  try {
    writeJson(fileIn(dataDir), { maximized, fullscreen, ...(bounds && { bounds }) });
  } catch {
    // The window opens at its usual place next time.
  }
}

export function isRectangle(value: unknown): value is Rectangle {
  const { x, y, width, height } = (value ?? {}) as Partial<Rectangle>;
  return [x, y, width, height].every(Number.isFinite);
}

export function isOnScreen({ x, y, width, height }: Rectangle, workAreas: Rectangle[]): boolean {
  return workAreas.some((area) => x < area.x + area.width && area.x < x + width && y < area.y + area.height && area.y < y + height);
}

function isLargeEnough({ width, height }: Rectangle): boolean {
  return width >= leastSize.width && height >= leastSize.height;
}

function readState(dataDir: string): WindowState | undefined {
  try {
    const saved = readJson(fileIn(dataDir));
    return typeof saved === 'object' && saved !== null ? (saved as WindowState) : undefined;
  } catch {
    return undefined;
  }
}
