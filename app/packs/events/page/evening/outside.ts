// What the pages for the hosts at the door and for the guests afterwards wear.
import { readableOn } from '#core/shared/colour.ts';
import './outside.css';

export function wearAccent(accent: string): void {
  const { style } = document.documentElement;
  style.setProperty('--accent', accent);
  style.setProperty('--on-accent', readableOn(accent));
}
