/** The JSON object in an AI's answer, which may have words or marks around it. */
export function answerObject(text: string): { [key: string]: unknown } | null {
  try {
    const found: unknown = JSON.parse(text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1));
    return typeof found === 'object' ? (found as { [key: string]: unknown }) : null;
  } catch {
    return null;
  }
}
