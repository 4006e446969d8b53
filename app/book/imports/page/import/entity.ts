import { capital } from '#core/shared/capital.ts';
import { spelled } from '#core/shared/spelled.ts';
import { ask } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { chip } from '#core/page/kit.ts';
import { _zvAskP } from '#core/page/questions.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { showToast } from '#core/page/toast.ts';
import { tableName } from '#core/shared/records.ts';
import { singularOf } from '#book/records/shared/entity-type.ts';
import { singularLabel } from '#book/records/shared/type-label.ts';
import { saveType, typeList } from '#book/records/shared/type-routes.ts';
import { fieldForHeading, isCompanyLink } from '../../shared/column-names.ts';
import { isBuiltIn, UPLOAD_ENTITY_FIELDS } from '../../shared/import-definition.ts';
import { nameColumn } from './destinations.ts';
import { renderUploadColRef } from './fields.ts';
import { renderHeaderMapping } from './mapping.ts';
import { find, upload } from './state.ts';

/** Reads the types that users, packs and imports brought. */
export async function readTypes(): Promise<void> {
  const answer = await ask(typeList, {});
  if (answer.ok) upload._uploadCustomDefs = answer.types;
}

export const isKnown = (type: string): boolean => isBuiltIn(type) || Object.hasOwn(upload._uploadCustomDefs, type);

const ownTypes = (): string[] => Object.keys(upload._uploadCustomDefs).filter((type) => !isBuiltIn(type));

/** What the title and the button that saves call the rows. */
function wordsFor(type: string): { label: string; save: string } {
  if (isBuiltIn(type)) return { label: `${singularLabel(type)} Data`, save: `${singularLabel(type)} Data` };
  const { label } = (Object.hasOwn(upload._uploadCustomDefs, type) && upload._uploadCustomDefs[type]) || {};
  return label ? { label: `${label} Data`, save: label } : { label: type, save: type };
}

export function drawTypes(): void {
  const place = find('uploadTypes');
  if (!place) return;
  const types = [...Object.keys(UPLOAD_ENTITY_FIELDS), ...ownTypes()];
  const one = (type: string): unknown =>
    chip({
      label: singularLabel(type, upload._uploadCustomDefs[type]),
      on: type === upload._uploadEntity,
      press: call('setUploadEntity', type),
      more: { 'data-entity': type },
    });
  const isLoaded = upload._uploadHeaders.length > 0;
  rewrite(place, html`${types.map(one)}${isLoaded && chip({ label: 'New type…', icon: 'plus', press: call('_uploadNewType') })}`);
}

/** Makes the rows records of a type, and proposes the columns for it anew. */
export function setUploadEntity(type: string): void {
  upload._uploadEntity = type;
  const { label, save } = wordsFor(type);
  drawTypes();
  const fields = `${singularLabel(type, upload._uploadCustomDefs[type])} fields`;
  for (const [id, text] of [
    ['uploadTypeLabel', `→ ${label}`],
    ['uploadSaveLabel', `Save ${save}`],
    ['uploadFieldsTitle', fields],
  ] as const) {
    const place = find(id);
    if (place) place.textContent = text;
  }
  upload._headerMapping = {};
  upload._headerMappingEntity = type;
  renderUploadColRef(type);
  if (upload._uploadHeaders.length) renderHeaderMapping();
}

/** Columns are called as in a list of deals, which names the customer of each. */
const namesCompany = (column: string): boolean => fieldForHeading(column, 'opportunity') === 'company';

/** Makes a record type of the file: its columns become the fields, and one of them the name. */
export async function _uploadNewType(): Promise<void> {
  const proposed = capital(
    upload._uploadFile?.name
      .replace(/\.\w+$/, '')
      .replace(/[-_]+/g, ' ')
      .trim() ?? '',
  );
  const label = (
    await _zvAskP('What are the rows of this file?', proposed, { placeholder: 'Vessels', ok: 'Create type', required: true })
  )?.trim();
  if (!label) return;
  const type =
    spelled(label)
      .normalize('NFD')
      .replace(/\p{M}/gu, '')
      .replace(/[^a-z\d]+/g, '_')
      .replace(/^[^a-z]+|_+$/g, '') || 'sheet_row';
  const named = nameColumn(upload._uploadHeaders, upload._uploadAllRows as unknown[][]);
  const columns = upload._uploadHeaders.filter((column) => column !== named);
  // A sheet that says by an id alone whose its rows are has the name filled in.
  const fields = !columns.some(namesCompany) && columns.some(isCompanyLink) ? ['Company', ...columns] : columns;
  const answer = await ask(saveType, {
    type: tableName(type),
    label,
    labelSingular: singularOf(label),
    fields: ['name', ...fields],
    // So each row stands on the page of the company that it names.
    fieldTypes: Object.fromEntries(fields.flatMap((column) => (namesCompany(column) ? [[column, 'ref:company']] : []))),
  });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Could not create the type', msg: answer.error });
  await readTypes();
  setUploadEntity(type);
}
