import { strToU8, zipSync } from 'fflate';
import { workbookFiles } from '#book/records/shared/sheet-files.ts';
import { own } from './words.ts';

const papers: { readonly [name: string]: readonly string[] } = {
  'Quote.pdf': [
    '14 cold room loggers at $420',
    '2 satellite gateways at $1,900',
    'Installation in two days',
    '',
    'Total $10,880, net 30 days. Valid for 60 days.',
  ],
  'Certificates.pdf': [
    'Each logger was calibrated at -20, 0 and 8 degrees.',
    'Deviation: at most 0.2 degrees.',
    '',
    'The next calibration is due in 24 months.',
  ],
  'Plan.pdf': [
    'Monday: gateways and power',
    'Tuesday: loggers in the rooms, doors last',
    'Wednesday: alarms, and an hour with the night shift',
  ],
  'Order.pdf': ['14 cold room loggers', '2 satellite gateways', '', 'Please confirm the delivery date.'],
};

/** A page that any reader opens: a title, and lines of plain letters. */
export function pdf(title: string, lines: readonly string[]): Buffer {
  const write = (text: string): string => `(${text.replace(/[\\()]/g, '\\$&')}) Tj T*`;
  const text = `BT /F2 20 Tf 64 760 Td ${write(title)} /F1 12 Tf 20 TL 0 -24 Td ${['', ...lines, '', own.name].map(write).join(' ')} ET`;
  const font = (name: string): string => `<< /Type /Font /Subtype /Type1 /BaseFont /${name} >>`;
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    '<< /Type /Pages /Kids [3 0 R] /Count 1 >>',
    '<< /Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] /Contents 4 0 R /Resources << /Font << /F1 5 0 R /F2 6 0 R >> >> >>',
    `<< /Length ${text.length} >>\nstream\n${text}\nendstream`,
    font('Helvetica'),
    font('Helvetica-Bold'),
  ];
  let file = '%PDF-1.4\n';
  const places = objects.map((object, at) => {
    const place = file.length;
    file += `${at + 1} 0 obj\n${object}\nendobj\n`;
    return `${String(place).padStart(10, '0')} 00000 n \n`;
  });
  const table = `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n${places.join('')}`;
  return Buffer.from(`${file}${table}trailer\n<< /Size ${objects.length + 1} /Root 1 0 R >>\nstartxref\n${file.length}\n%%EOF\n`, 'latin1');
}

function readings(): Buffer {
  const rows = Array.from({ length: 24 }, (_, hour) => [
    `${String(hour).padStart(2, '0')}:00`,
    -20.1 + (hour % 5) / 10,
    hour === 3 ? -17.8 : -19.6,
  ]);
  const parts = workbookFiles([{ name: 'Night of the 18th', headings: ['Hour', 'Room 1', 'Room 2'], rows }]);
  return Buffer.from(
    zipSync(Object.fromEntries(Object.entries(parts).map(([name, xml]) => [name, strToU8([...xml].join(''))])), {
      mtime: '1980-01-02T00:00',
    }),
  );
}

/** The files that people send along, each with its bytes. */
export const sentFiles: readonly { name: string; mime: string; bytes: Buffer }[] = [
  ...Object.entries(papers).map(([name, lines]) => ({ name, mime: 'application/pdf', bytes: pdf(name.replace('.pdf', ''), lines) })),
  { name: 'Readings.xlsx', mime: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet', bytes: readings() },
];
