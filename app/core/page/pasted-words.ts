/** Whether words are pasted. Cells and paragraphs that are copied from an office program come with a picture of themselves. */
export function bringsWords({ clipboardData }: ClipboardEvent): boolean {
  const copied = new DOMParser().parseFromString(clipboardData?.getData('text/html') ?? '', 'text/html');
  return copied.body.textContent.trim() !== '';
}
