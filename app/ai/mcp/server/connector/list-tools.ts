import { aFlag, aText, inputOf } from '#ai/tools/shared/tool.ts';
import { importList } from '#book/imports/shared/import-list.ts';
import { pastedTable, toolResult, toolTable, type ListOutcome } from '#book/imports/shared/list-table.ts';
import { textOf, type OutsideTool } from './tool.ts';

export const TOOLS: OutsideTool[] = [
  {
    name: 'import_list',
    description:
      'Bring a table of people, companies and dated notes into zovira in one call. Who is on file is found by email or name and keeps their values; a note that is there already is not added twice. Show the user the first rows and get their yes before.',
    input_schema: inputOf({
      headers: {
        type: 'array',
        items: { type: 'string' },
        description: 'The columns, such as Name, Email, Title, Company, Website, Phone, Note, Date.',
      },
      rows: { type: 'array', items: {}, description: 'A list of cells for each row, or an object by header. 500 rows at most.' },
      pasted_text: aText('In place of both: the table as it was copied from a spreadsheet, with tabs between its cells.'),
      existing_accounts_only: aFlag('Leave out whoever is not at a company on file.'),
    }),
    presses: [importList],
    async run(args, io) {
      const pasted = textOf(args['pasted_text']);
      const table = toolTable(pasted ? pastedTable(pasted) : args);
      if (!table) throw new Error('There is nothing to import: give headers and at least one row that holds something.');
      const { headers, rows, cut } = table;
      const failed = (error: Error): ListOutcome => ({ ok: false, error: error.message.replace(/\.$/, '') });
      const outcome = await io.api(importList, { headers, rows, existingOnly: args['existing_accounts_only'] === true }).catch(failed);
      return toolResult(outcome, cut);
    },
  },
];
