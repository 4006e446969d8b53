/** An object that is read by any name needs none of its fields to be optional. */
type Some<Fields, Left> = string extends keyof Fields
  ? { [Name in keyof Fields]: Exclude<Fields[Name], Left> }
  : { [Name in keyof Fields]?: Exclude<Fields[Name], Left> };

/** Those of the fields that hold something; 0 and `false` count as nothing. */
export function onlyFilled<Fields extends object>(fields: Fields): Some<Fields, undefined | null | false> {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value)) as Some<Fields, undefined | null | false>;
}

/** Those of the fields that were given, be they empty. */
export function onlyGiven<Fields extends object>(fields: Fields): Some<Fields, undefined> {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Some<Fields, undefined>;
}
