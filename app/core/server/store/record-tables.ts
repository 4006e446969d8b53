/** Names every table that keeps records: not the store's side tables, nor the inner tables of an index. */
export const recordTablesSql: string = `SELECT list.name FROM pragma_table_list AS list, pragma_table_info(list.name) AS field
  WHERE list.schema = 'main' AND list.type = 'table' AND list.name NOT GLOB '_*' AND field.name = 'data' ORDER BY list.name`;
