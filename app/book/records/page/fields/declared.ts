import { _edtDef } from '../types.ts';
import { fieldDefinitions } from './registered.ts';

const formats = /^(?:currency|number|percent|date)$/;

/** What a field was said to hold, such as `currency` or `date`, by whoever added it; undefined where its name and values must tell. */
export function _fmKindOf(type: string, field: string): string | undefined {
  const kind = fieldDefinitions[`${type}:${field}`]?.dataType?.toLowerCase() ?? '';
  return formats.test(kind) ? kind : _edtDef(type)?.fieldTypes?.[field];
}

/** The words that a field was given to choose from, after none of them. */
export function _fmChoicesOf(type: string, field: string): readonly string[] | undefined {
  const { input, options = [] } = fieldDefinitions[`${type}:${field}`] ?? {};
  return input === 'select' && options.length ? ['', ...options] : undefined;
}
