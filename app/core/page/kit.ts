/** The pieces that every screen is made of; `?kit` in the app's address shows each in all its states. */
export * from './kit/button.ts';
export * from './kit/rows.ts';
export { icon, type IconKey } from './icons.ts';
