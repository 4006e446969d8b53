import { surfaceChanged } from '../frame/apply.ts';
import { valuesOf } from './known.ts';
import { presetOnly, THEME_VARS } from './properties.ts';

/** Every property that a theme may have set on the root. */
export const ownProperties: readonly string[] = [...THEME_VARS.map(({ key }) => key), ...presetOnly];

/** Leaves the root with the core theme that its `data-theme` names. */
export function takeOff(): void {
  for (const property of ownProperties) document.documentElement.style.removeProperty(property);
}

/** Puts a theme on the page, in place of the one that was there. */
export function wear(name: string): void {
  const { dataset, style } = document.documentElement;
  takeOff();
  if (name === '_light') dataset['theme'] = 'light';
  else delete dataset['theme'];
  for (const [property, value] of Object.entries(valuesOf(name))) style.setProperty(property, value);
  surfaceChanged();
}
