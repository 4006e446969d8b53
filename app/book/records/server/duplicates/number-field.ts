import type { App } from '#core/server/app.ts';
import { customTypes } from '../door.ts';
import { isPersonType } from './person-places.ts';

/** The field by which records of one name are told apart, such as a serial number, or the day of an event or on which a deal began; empty for a type without one. */
export function numberField({ use }: App, type: string): string {
  if (type === 'product') return 'sku';
  if (type === 'opportunity') return 'startedAt';
  const { matchKey = '', capabilities = [] } = use(customTypes).all().get(type) ?? {};
  // What is held each month has one name.
  if (type === 'marketing_event' || type === 'event' || capabilities.includes('event')) return 'date';
  return isPersonType(type) || /^(?:name|title|label)$/i.test(matchKey) ? '' : matchKey;
}
