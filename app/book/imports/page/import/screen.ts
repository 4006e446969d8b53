import { call, element, event } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, card, icon, iconButton } from '#core/page/kit.ts';
import { tableFileEndings } from '#core/shared/table-file.ts';
import { readCustomFields } from './destinations.ts';
import { drawTypes, isKnown, readTypes, setUploadEntity } from './entity.ts';
import { drawFields } from './fields.ts';
import { drawStart, showFile } from './file.ts';
import { find, upload, type Mode } from './state.ts';
import '../with-side.css';
import './import.css';

const modes: readonly (readonly [mode: Mode, name: string, says: string])[] = [
  ['import', 'Import', 'Saves the rows and stops'],
  ['detect', 'Detect', 'Then reads each website'],
  ['main', 'Main', 'Then also checks and reports'],
];

function modeCard([mode, name, says]: (typeof modes)[number]): Html {
  const own = {
    type: 'radio',
    class: 'radio',
    name: 'uploadMode',
    value: mode,
    checked: mode === upload._uploadMode,
    onchange: call('selectUploadMode', mode),
  };
  return html`<label class="li"><input${attributes(own)} /><span class="two"><span>${name}</span><span>${says}</span></span></label>`;
}

/** A list that comes again would else undo what was corrected since. */
const fillCard = html`<label class="li"><input type="checkbox" class="chk" id="uploadFill" /><span class="two"><span>Keep what is on file</span><span>Fills only what is empty</span></span></label>`;

function headOf(): Html {
  return html`<header class="head">
    <h1>Import <span class="muted" id="uploadTypeLabel"></span></h1>
    <span class="grow"></span>
    ${button({ label: 'History', icon: 'history', press: call('_importLogShow') })}
    ${button({ label: 'Blank template', icon: 'download', press: call('downloadTemplate') })}
    <button${attributes({ type: 'button', class: 'btn primary', id: 'uploadSaveBtn', hidden: true, onclick: call('saveUploadRows') })}><span id="uploadSaveLabel"></span></button>
  </header>`;
}

function aside(): Html {
  const start = button({ label: 'Upload', small: true, disabled: true, press: call('runUpload'), more: { id: 'uploadRunBtn' } });
  return html`<aside>
    ${card({ title: html`<span id="uploadFieldsTitle"></span>`, body: html`<div class="facts" id="uploadColRef" role="list"></div>` })}
    ${card({ title: 'Upload mode', actions: start, body: html`<div role="radiogroup" aria-label="Upload mode">${modes.map(modeCard)}</div>${fillCard}` })}
  </aside>`;
}

function content(): Html {
  const zone = {
    id: 'uploadDrop',
    class: 'with-side upload',
    ondragover: call('_uploadDragOver', event),
    ondragleave: call('_uploadDragLeave', event),
    ondrop: call('_uploadDrop', event),
  };
  const input = {
    type: 'file',
    id: 'uploadFileInput',
    accept: tableFileEndings,
    hidden: true,
    onchange: call('handleUploadFile', element),
  };
  return html`<div${attributes(zone)}>
    ${headOf()}
    <input${attributes(input)} />
    <div class="chips">
      <span class="filepill" id="uploadFilePill" hidden>${icon('sheet')}<span class="cut" id="uploadFileName"></span>${iconButton({ label: 'Remove the file', icon: 'close', small: true, press: call('clearUpload') })}</span>
      <span class="vr"></span>
      <span class="row" id="uploadTypes" role="group" aria-label="Record type"></span>
    </div>
    <div class="tools">
      <div id="uploadMapStatus" role="status" hidden></div><div id="uploadStatus" role="status" hidden></div>
      ${button({ label: 'Clear mapping', kind: 'quiet', press: call('clearMapping'), more: { id: 'uploadClearMap', hidden: true } })}
    </div>
    <div class="soon sm" id="uploadProblems" role="status" hidden></div>
    <div class="map2">
      <div>
        <div class="et" id="uploadPreview"></div>
        <div class="et" id="uploadMapCard" hidden></div>
        <section id="uploadRun" hidden>
          <div class="row"><span class="num" id="uploadCounter">0</span><span class="grow cut" id="uploadProgressLabel"></span></div>
          <span class="track"><i id="uploadProgressBar" style="width:0"></i></span>
          <div class="run-log" id="uploadLog" role="log"></div>
        </section>
      </div>
      ${aside()}
    </div>
  </div>`;
}

/** Shows the import as it was left; rows for a type that was deleted since would be seen nowhere. */
export async function openImport(place: HTMLElement): Promise<void> {
  await Promise.all([readTypes(), readCustomFields()]);
  const isGone = !isKnown(upload._uploadEntity);
  if (isGone) upload._uploadEntity = 'contact';
  if (find('uploadDrop')) {
    if (isGone) return setUploadEntity(upload._uploadEntity);
    drawTypes();
    return drawFields();
  }
  place.innerHTML = content().text;
  if (!upload._uploadFile) drawStart();
  showFile();
  setUploadEntity(upload._uploadEntity);
}
