import { credentialMask, type Config, type ConfigChange } from '#core/shared/config.ts';
import type { ConfigRules } from '../feature.ts';
import { changeTexts, copyOf, eachHolder, isObject, type Fields } from './places.ts';
import { sealedPlaces, unopened, type Unopened } from './sealing.ts';

/** The configuration as a window may see it: credentials masked, objects of tokens left out. */
export function _redactConfig(config: Config, rules: ConfigRules[]): Config {
  const copy = copyOf(config);
  const secrets = rules.flatMap((rule) => rule.secrets ?? []);
  for (const place of secrets) eachHolder(copy, place, (holder, key) => changeTexts(holder, key, () => credentialMask));
  for (const place of secrets) if (place.includes('.')) eachHolder(copy, place, emptyBesideMask);
  for (const place of rules.flatMap((rule) => rule.withheld ?? [])) eachHolder(copy, place, (holder, key) => delete holder[key]);
  return Object.assign(copy, ...rules.map((rule) => rule.forPage?.(config)));
}

/** Forms show the credentials of one account side by side, and an unset one as an empty field. */
function emptyBesideMask(holder: Fields, key: string): void {
  if (holder[key] === undefined && Object.values(holder).includes(credentialMask)) holder[key] = '';
}

/**
 * What to save of what a window sent. A credential that comes back masked, empty or not at all keeps its stored value;
 * null clears it. Any other key without a value is passed over.
 */
export function changeFromPage(sent: ConfigChange, now: Config, rules: ConfigRules[]): Config {
  const change = rules.reduce((rest, rule) => rule.fromPage?.(rest, now) ?? rest, copyOf(sent)) as Fields;
  for (const place of sealedPlaces(rules)) eachHolder(change, place, keepUntyped, now);
  for (const [key, value] of Object.entries(change)) if (value === null) delete change[key];
  return change;
}

function keepUntyped(holder: Fields & Unopened, key: string, stored?: Fields & Unopened): void {
  const value = holder[key];
  if (value === null) holder[key] = undefined;
  else if (isObject(value)) for (const inner of Object.keys(value)) keepUntyped(value, inner, stored?.[key] as Fields | undefined);
  else if (value === undefined || value === '' || value === credentialMask) {
    if (stored?.[key] !== undefined) holder[key] = stored[key];
    else if (value) delete holder[key];
    const sealed = stored?.[unopened]?.[key];
    if (sealed) holder[unopened] = { ...holder[unopened], [key]: sealed };
  }
}
