import { route, type Route } from '#core/shared/route.ts';

/** Prints a complete HTML page; the answer is the PDF itself. */
export const printPdf: Route<{ html: string }, never> = route('POST', '/api/print/pdf');
