/** What others read while they draw, which can't wait for a window's code. */
export { _zvCalCopy, _zvCalDetailHtml, _zvCalMerge, _zvCalOpen } from '../google/entries.ts';
export { _zvRsvpBtn, _zvRsvpPress } from './accepted.ts';
