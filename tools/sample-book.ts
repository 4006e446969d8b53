// Fills a data folder with an invented business: npm run sample-book -- --companies 60 --dir DIR
import { parseArgs } from 'node:util';
import { sizeFor, type Size } from './sample-book/book.ts';
import { writeBook } from './sample-book/write.ts';

const text = { type: 'string' } as const;
const { values } = parseArgs({
  options: {
    dir: text,
    now: text,
    companies: text,
    contacts: text,
    deals: text,
    mails: text,
    notes: text,
    activities: text,
    documents: text,
    zones: text,
    enrolled: text,
  },
});
if (!values.dir) {
  console.error('Name the folder to fill: npm run sample-book -- --companies 60 --dir DIR');
  process.exit(1);
}
const size = sizeFor(Number(values.companies ?? 60));
for (const key of Object.keys(size) as (keyof Size)[]) if (values[key]) size[key] = Number(values[key]);
await writeBook(values.dir, size, values.now ? new Date(values.now) : new Date());
console.log(
  `${values.dir} holds ${Object.entries(size)
    .map(([name, count]) => `${count} ${name}`)
    .join(', ')}.`,
);
