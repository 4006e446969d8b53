import { keep, kept } from '#core/page/kept.ts';
import { frameProperties } from './frame/apply.ts';
import { themeInForce } from './theme/known.ts';
import { ownProperties } from './theme/wear.ts';

const storedUnder = 'zovira-look';
const attributes = ['theme', 'light', 'frame', 'wx', 'ink'];
/** A whole picture is too long to be read before every first paint. */
const longest = 20_000;

/** Whether this browser has shown the app before. */
export function isKnownBrowser(): boolean {
  return kept(storedUnder) !== null;
}

function keepLook(): void {
  const { dataset, style } = document.documentElement;
  const marks = attributes.flatMap((name) => (dataset[name] ? [[name, dataset[name]]] : []));
  const set = [...ownProperties, ...frameProperties]
    .map((name) => [name, style.getPropertyValue(name)])
    .filter(([, text]) => text && text.length < longest);
  const css = set.map(([name, text]) => `${name}:${text}`).join(';');
  keep(storedUnder, JSON.stringify({ name: themeInForce(), marks: Object.fromEntries(marks), css }));
}

/** Keeps what the root wears, so that index.html can put it on before the next first paint. */
export function keepFirstPaint(): void {
  keepLook();
  new MutationObserver(keepLook).observe(document.documentElement, {
    attributeFilter: ['style', ...attributes.map((name) => `data-${name}`)],
  });
}
