/** What the user pastes into their own website: one that counts its visits, and a form whose entries become leads. */
import type { Config } from '#core/shared/config.ts';
import { address } from '#core/shared/addresses.ts';

const service = (config: Config): string => address(config, 'leadsPullUrl').replace(/\/(?:pull|submit|register|ack)$/, '');

export function beaconSnippet(config: Config): string {
  const key = config.siteBeaconKey;
  if (!key) return '';
  return `<script>
  fetch(${JSON.stringify(`${service(config)}/look`)}, {
    method: 'POST', mode: 'no-cors', keepalive: true,
    body: JSON.stringify({ key: ${JSON.stringify(key)}, p: location.href, r: document.referrer })
  }).catch(function () {});
</script>`;
}

export function formSnippet(config: Config): string {
  const key = config.leadFormKey;
  if (!key) return '';
  return `<form action="${service(config)}/submit" method="post" onsubmit="return sendLead(this)">
  <input type="hidden" name="key" value="${key}">
  <p><label>Name<br><input name="name" autocomplete="name" required></label></p>
  <p><label>Email<br><input name="email" type="email" autocomplete="email" required></label></p>
  <p><label>Phone<br><input name="phone" type="tel" autocomplete="tel"></label></p>
  <p><label>Company<br><input name="business" autocomplete="organization"></label></p>
  <p><label>Message<br><textarea name="message" rows="4" maxlength="4000"></textarea></label></p>
  <p><button>Send</button> <span role="status"></span></p>
</form>
<script>
  function sendLead(form) {
    var data = new URLSearchParams(new FormData(form)), said = form.querySelector('[role=status]'), button = form.querySelector('button');
    data.set('p', location.href);
    data.set('r', document.referrer);
    button.disabled = true;
    fetch(form.action, { method: 'POST', body: data })
      .then(function (answer) { return answer.json(); })
      .then(function (answer) {
        button.disabled = false;
        said.textContent = answer.ok ? 'Thank you. We will be in touch.' : answer.error;
        if (answer.ok) form.reset();
      })
      .catch(function () {
        button.disabled = false;
        said.textContent = 'This did not go through. Please try again.';
      });
    return false;
  }
</script>`;
}
