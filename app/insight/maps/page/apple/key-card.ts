import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, card, field, textArea } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { readConfig } from '#frame/settings/shared/config-routes.ts';

/** The user's own Apple developer key, by which Apple's maps open. */
export async function openKeyCard(place: HTMLElement): Promise<void> {
  const config = await ask(readConfig, {});
  const { mapKitKeyId, weatherKitKeyId, weatherKitTeamId } = config as { [key: string]: string | undefined };
  place.innerHTML = card({
    title: 'Apple Maps key',
    body: html`<form>
      <p class="hint">Maps of addresses inside the app need a MapKit key of your Apple developer account. It stays on this computer.</p>
      ${field({ label: 'Team ID', value: weatherKitTeamId, name: 'weatherKitTeamId' })}
      ${field({ label: 'Key ID', value: mapKitKeyId || weatherKitKeyId, name: 'mapKitKeyId' })}
      ${textArea({ label: 'Private key', rows: 3, name: 'mapKitKey', more: { placeholder: '-----BEGIN PRIVATE KEY-----' } })}
      <div class="acts">${button({ label: 'Save', kind: 'primary', more: { type: 'submit' } })}</div>
    </form>`,
  }).text;
  const form = place.querySelector('form')!;
  const given = (): { [key: string]: string | null } => {
    const typed = Object.fromEntries([...new FormData(form)].map(([key, value]) => [key, String(value).trim()]));
    // The stored key never comes back to the page: an empty one stays as it is, and goes with its ID.
    return { ...typed, mapKitKey: typed['mapKitKey'] || (typed['mapKitKeyId'] ? '' : null) };
  };
  // The ID of the weather key is offered, and not stored for the maps yet.
  void on._cfgShown('appleKey', { ...given(), mapKitKeyId: mapKitKeyId ?? '' });
  form.addEventListener('submit', (submit) => {
    submit.preventDefault();
    void on
      ._cfgStore('appleKey', given())
      .then((answer) =>
        showToast(
          answer.ok
            ? { kind: 'success', title: 'Apple Maps key saved' }
            : { kind: 'error', title: 'The key was not saved', msg: answer.error },
        ),
      );
  });
}
