import { labelOf } from './columns.ts';
import type { TypeDefinition } from './type-definition.ts';

const says = /\b(?:serial|number(?! of)|no|nr|code|plate|vin|reference)\b/i;

/** The fields by which people call for a thing beside its name: a serial number, a plate, a code. */
export function numberFields({ fields = [], fieldTypes = {}, matchKey }: Partial<TypeDefinition> = {}): string[] {
  const isNumber = (key: string): boolean => !/^(?:name|title|label)$|phone/i.test(key) && (key === matchKey || says.test(labelOf(key)));
  return fields.filter((key) => /^(?:text|number)?$/.test(fieldTypes[key] ?? '') && isNumber(key));
}
