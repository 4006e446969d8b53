import { expect, test } from 'vitest';
import { queryOf } from './opened-with.ts';

test.each([
  ['zovira://open/company/Comp%201', '?open=company%3AComp+1'],
  ['zovira://search?q=harlow', '?q=harlow'],
  // Any web page can hold a link to the app.
  ['zovira://open/company/50%', '?open=company%3A50%25'],
  ['zovira://open/company', ''],
  ['https://open/company/Comp-1', ''],
])('the link %s asks the page for "%s"', (link, query) => expect(queryOf(link)).toBe(query));
