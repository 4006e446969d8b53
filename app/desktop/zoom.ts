import { rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Zoom } from '#core/shared/shell.ts';
import { readJson, writeJson } from './json-file.ts';
import type { Platform, Rectangle, ShellWindow } from './platform.ts';

const [least, most, stepSize] = [0.6, 1.6, 0.1];
/** The room in which the app's widest screens need no scrolling. */
const comfortable = { width: 1280, height: 720 };

export interface PageZoom {
  /** Sets the factor, or lets the screen decide again. Gives the factor then in force. */
  _zvZoomSet(value?: unknown): number;
  step(direction: 'in' | 'out'): void;
  /** Keeps every window, open now or later, at the one factor. */
  _zvZoomWire(): void;
}

const inRange = (factor: number): number => Math.min(most, Math.max(least, Math.round(factor * 100) / 100));

export function makeZoom(platform: Platform): PageZoom {
  const file = join(platform.dataDir, 'zoom.json');
  let isWired = false;

  const fit = (): number => fitFactor(platform.workAreas()[0]);
  const chosen = (): number | undefined => {
    try {
      const { factor } = readJson(file) as { factor?: unknown };
      return typeof factor === 'number' && Number.isFinite(factor) ? inRange(factor) : undefined;
    } catch {
      return undefined;
    }
  };
  const current = (): number => chosen() ?? fit();
  const now = (): Zoom => ({ factor: current(), fit: fit(), chosen: chosen() !== undefined });
  const follow = (window: ShellWindow): void => {
    const apply = (): void => window.setZoom(current());
    window.events.on('loaded', apply);
    window.events.on('zoomed', step);
    apply();
  };

  function step(direction: 'in' | 'out'): void {
    _zvZoomSet(current() + (direction === 'in' ? stepSize : -stepSize));
  }
  function _zvZoomSet(value?: unknown): number {
    const factor = Number(value);
    try {
      if (value === 'fit' || value === undefined || value === null) rmSync(file, { force: true });
      else if (Number.isFinite(factor)) writeJson(file, { factor: inRange(factor), at: new Date().toISOString() });
    } catch {
      // The windows keep the factor they have.
    }
    for (const window of platform.windows()) window.setZoom(current());
    return current();
  }

  return {
    _zvZoomSet,
    step,
    _zvZoomWire() {
      if (isWired) return;
      isWired = true;
      platform.windows().forEach(follow);
      platform.onWindow(follow);
      platform.answer('zv:zoom-get', () => ({ ...now(), platform: platform.os }));
      platform.answer('zv:zoom-set', (_, value) => {
        _zvZoomSet(value);
        return now();
      });
    },
  };
}

/** Shrinks the app on a small screen, and never enlarges it. */
function fitFactor(area: Rectangle | undefined): number {
  return area ? inRange(Math.min(1, area.width / comfortable.width, area.height / comfortable.height)) : 1;
}
