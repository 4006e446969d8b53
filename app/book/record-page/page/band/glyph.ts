import type { IconKey } from '#core/page/icons/icon.ts';
import { _navIconKey } from '#core/page/icons/stored.ts';
import type { TypeDefinition } from '#book/records/shared/type-definition.ts';

/** The first that fits a type's name or label stands for its records. */
const glyphs: readonly (readonly [words: RegExp, icon: IconKey])[] = [
  [/^lead\b/, 'leads'],
  [/^partner\b/, 'link'],
  [/^product\b/, 'package'],
  [/deal|sponsor|contract|opportunit|pipeline/, 'handshake'],
  [/piece|video|post|content|episode/, 'video'],
  [/channel|platform/, 'megaphone'],
  [/series/, 'layers'],
  [/affiliate|link/, 'link'],
  [/showing|day|event|appointment|meeting/, 'calendar'],
  [/listing|market|property|home|house|unit|lease/, 'home'],
  [/contact|person|people|buyer|seller|agent|client|tenant/, 'user'],
  [/company|account|brand|vendor|organisation|organization|firm|business/, 'building'],
];

/** What no word tells keeps the icon that its type has in the menu. */
export function glyphOf(type: string, definition?: TypeDefinition): IconKey {
  const words = `${type} ${definition?.labelSingular || definition?.label || ''}`.toLowerCase();
  return (
    glyphs.find(([pattern]) => pattern.test(words))?.[1] ??
    (definition ? _navIconKey({ id: `custom:${type}`, icon: definition.icon }) : 'card')
  );
}
