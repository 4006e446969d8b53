/** Where a field stands in a record, as an SQL text: quoted as JSON quotes names, and again as SQL quotes texts. */
export function pathTo(field: string): string {
  return `'$.${JSON.stringify(field).replaceAll("'", "''").replaceAll('\0', '')}'`;
}

/** A field's value as an index holds it: a query finds by the index only what is written in the same words. */
export function indexedValue(field: string): string {
  return `CASE WHEN json_valid(data) THEN data ->> ${pathTo(field)} END`;
}
