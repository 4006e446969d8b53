import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { _docCategoryOf } from '#book/documents/shared/document-category.ts';
import { orgShelf, type Document, type Owner } from '#book/documents/shared/document.ts';
import { mimeOf } from '#book/documents/shared/file-kind.ts';
import { tableName } from '#core/shared/records.ts';
import { type Digest, merge } from '#day/briefs/shared/doc-digest.ts';
import type { Client, Row } from './book.ts';
import { conversations } from './conversations.ts';
import { pdf } from './files.ts';
import { makeFiller } from './fill.ts';
import { randomOf } from './random.ts';

const account = { entityType: 'company', entityId: 'company-2' };
const trips = { entityType: 'folder', entityId: 'folder-trips' };

const papers: readonly [owner: Owner, filename: string, lines: string[]][] = [
  [account, 'Service agreement v1.pdf', ['Loggers are serviced once a year.', 'Either side may end this with 90 days of notice.']],
  [account, 'Service agreement v2.pdf', ['Loggers are serviced twice a year.', 'Either side may end this with 60 days of notice.']],
  [
    account,
    'Their suppliers.csv',
    ['Company,Website,City', 'Marsvik Seafood,marsvik.example,Astoria', 'Tarn Ice Works,tarn.example,Duluth'],
  ],
  [orgShelf, 'Cold rooms one-pager.pdf', ['A logger in every room, an alarm on every phone.', 'From $420 a room.']],
  [trips, 'Harbor Inn receipt.pdf', ['Harbor Inn', 'Two nights', 'Total $318.00']],
  [trips, 'Fuel receipt.pdf', ['Coast Fuel', 'Total $64.20']],
];

const bytesOf = (filename: string, lines: string[]): Buffer =>
  filename.endsWith('.pdf') ? pdf(filename.slice(0, -4), lines) : Buffer.from(lines.join('\n'));
const relPathOf = (filename: string): string => `documents/${filename}`;

const digestOf = (at: string): Digest =>
  merge(
    [
      {
        summary: 'The terms under which the loggers are serviced.',
        points: ['Service twice a year', '60 days of notice for either side'],
        rows: [
          { need: 'Yearly calibration', status: 'fit', how: 'part of each service' },
          { need: 'Answer within a day', status: 'gap', how: '' },
        ],
      },
    ],
    { at, textAt: at },
  );

/** A few pages that were agreed with an account. They share the file of an agreement, for only their text is read. */
function protocolOf({ company }: Client, at: number, now: Date): Document {
  const random = randomOf('document', at);
  const fill = makeFiller(company, random);
  const { subject } = random.pick(conversations);
  const uploadedAt = new Date(now.getTime() - random.whole(20, 900) * 86_400_000).toISOString();
  const [, file, lines] = papers[0]!;
  return {
    id: `document-${at + 1}`,
    entityType: 'company',
    entityId: company.id,
    filename: `${fill(subject)}.pdf`,
    mimeType: 'application/pdf',
    // A size that isn't the file's would have it read anew at the next start.
    size: bytesOf(file, lines).length,
    relPath: relPathOf(file),
    extractedText: Array.from({ length: 30 }, () => fill(random.pick(random.pick(conversations).turns))).join('\n'),
    uploadedAt,
    textExtractedAt: uploadedAt,
  };
}

/** A few filed documents, an expense folder with its receipts, and a filing rule; then protocols, up to `count` documents in all. */
export function* makeDocuments(clients: Client[], count: number, now: Date): Generator<Row> {
  yield { table: 'folder', record: { id: trips.entityId, name: 'Trips', kind: 'expense' } };
  yield {
    table: 'tidy_rule',
    record: { id: 'rule-1', dir: '~/Downloads', match: 'receipt|folio', exts: 'pdf', action: 'folder', targetName: 'Trips', enabled: true },
  };
  for (const [at, [owner, filename, lines]] of papers.entries()) {
    const [id, extractedText] = [`document-${at + 1}`, lines.join('\n')];
    const uploadedAt = new Date(now.getTime() - (papers.length - at) * 3 * 86_400_000).toISOString();
    const file = {
      filename,
      mimeType: mimeOf(filename),
      size: bytesOf(filename, lines).length,
      relPath: relPathOf(filename),
      docCategory: _docCategoryOf(filename),
    };
    yield {
      table: 'document',
      record: {
        id,
        ...owner,
        ...file,
        uploadedAt,
        extractedText,
        textExtractedAt: uploadedAt,
        ...(at === 1 && { digest: digestOf(uploadedAt) }),
      } satisfies Document,
    };
    const receipt = {
      id: `Rcpt-${id}`,
      docId: id,
      ...owner,
      payee: lines[0],
      amount: Number(extractedText.split('$')[1]),
      date: uploadedAt.slice(0, 10),
    };
    if (owner === trips) yield { table: tableName('mail_receipt'), record: receipt };
  }
  for (let at = papers.length; at < count; at += 1) yield { table: 'document', record: protocolOf(clients[at]!, at, now) };
}

export async function writeDocumentFiles(dataDir: string): Promise<void> {
  for (const [, filename, lines] of papers) {
    const path = join(dataDir, relPathOf(filename));
    await mkdir(dirname(path), { recursive: true });
    await writeFile(path, bytesOf(filename, lines));
  }
}
