const longNames = /description|summary|notes?$|about|bio$|^body$|deliverables/i;

/** Whether a field is typed in a box of several lines: by its name, or for what stands in it. A single line drops breaks unseen. */
export function _edtIsMulti(field: string, text: string): boolean {
  return text.length > 60 || text.includes('\n') || longNames.test(field);
}
