/**
 * The one script of a published site: the menu on a phone, photos that open large, and forms. It is written for the
 * browsers of old phones. Without it the site still reads well.
 */
export const siteScript: string = String.raw`(function () {
  var root = document.documentElement, body = document.body;
  root.className += ' scripted';
  function each(selector, inside, work) {
    Array.prototype.forEach.call(inside.querySelectorAll(selector), work);
  }
  function up(node, attribute) {
    while (node && node.getAttribute && !node.hasAttribute(attribute)) node = node.parentNode;
    return node && node.getAttribute ? node : null;
  }

  // The fonts, without which the page can be read already.
  each('link[media=print]', document, function (font) {
    function wear() { font.media = 'all'; }
    if (font.sheet) wear();
    else font.addEventListener('load', wear);
  });

  var menu = document.querySelector('.menu'), nav = document.querySelector('.site-head nav');
  if (menu && nav) menu.addEventListener('click', function () {
    var opens = nav.className !== 'open';
    nav.className = opens ? 'open' : '';
    menu.setAttribute('aria-expanded', String(opens));
  });

  function hide(image) { (up(image, 'data-full') || image).hidden = true; }
  each('img', document, function (image) { if (image.complete && image.src && !image.naturalWidth) hide(image); });
  document.addEventListener('error', function (event) { if (event.target.tagName === 'IMG') hide(event.target); }, true);

  var viewer = null, opener = null;
  function close() {
    if (!viewer) return;
    body.removeChild(viewer);
    viewer = null;
    if (opener) opener.focus();
  }
  document.addEventListener('keydown', function (event) { if (event.key === 'Escape' || event.key === 'Esc') close(); });
  document.addEventListener('click', function (event) {
    var button = up(event.target, 'data-full');
    if (!button) return;
    close();
    opener = button;
    var caption = button.getAttribute('data-cap') || '';
    viewer = document.createElement('div');
    viewer.className = 'viewer';
    viewer.setAttribute('role', 'dialog');
    viewer.setAttribute('aria-label', caption || 'Photo');
    var image = document.createElement('img'), leave = document.createElement('button');
    image.src = button.getAttribute('data-full');
    image.alt = caption;
    leave.type = 'button';
    leave.textContent = 'Close';
    viewer.appendChild(image);
    if (caption) viewer.appendChild(document.createElement('p')).textContent = caption;
    viewer.appendChild(leave);
    viewer.addEventListener('click', function (press) { if (press.target !== image) close(); });
    body.appendChild(viewer);
    leave.focus();
  });

  function send(form) {
    var submit = form.querySelector('button[type=submit]'), status = form.querySelector('.status');
    var sent = { p: location.href, r: document.referrer }, lines = [], written = '', wrong = null;
    each('input,select,textarea', form, function (field) {
      var value = field.value.replace(/^\s+|\s+$/g, ''), label = field.getAttribute('data-label');
      var isRight = field.name === 'hp' || ((value || !field.required) && (!field.checkValidity || field.checkValidity()));
      field.setAttribute('aria-invalid', String(!isRight));
      if (!isRight && !wrong) wrong = field;
      if (label) { if (value) lines.push(label + ': ' + value.replace(/\s+/g, ' ')); }
      else if (field.name === 'message') written = value;
      else sent[field.name] = value;
    });
    if (wrong) {
      status.textContent = wrong.value ? 'Please check the marked field.' : 'Please fill in the marked field.';
      wrong.focus();
      return;
    }
    function done() {
      status.textContent = form.getAttribute('data-thanks');
      form.reset();
    }
    if (sent.hp) return done();
    delete sent.hp;
    var target = body.getAttribute('data-submit');
    if (!target) { status.textContent = 'This is the preview: nothing was sent.'; return; }
    sent.key = body.getAttribute('data-key');
    sent.message = ['SITE FORM: ' + form.getAttribute('data-zvform') + ' \u00b7 ' + form.getAttribute('data-title')]
      .concat(lines, '', written).join('\n');
    var pairs = [];
    for (var name in sent) pairs.push(encodeURIComponent(name) + '=' + encodeURIComponent(sent[name]));
    var request = new XMLHttpRequest();
    submit.disabled = true;
    status.textContent = 'Sending…';
    request.onloadend = function () {
      submit.disabled = false;
      if (request.status >= 200 && request.status < 300) return done();
      // Why it was refused, such as an address that no mail reaches, only the visitor can put right.
      var answer = {};
      try { if (request.status >= 400 && request.status < 500) answer = JSON.parse(request.responseText) || {}; } catch (failure) {}
      status.textContent = answer.error || 'That did not go through. Please try again in a moment.';
    };
    request.open('POST', target);
    request.timeout = 20000;
    request.setRequestHeader('content-type', 'application/x-www-form-urlencoded');
    request.send(pairs.join('&'));
  }
  document.addEventListener('submit', function (event) {
    if (!event.target.hasAttribute('data-zvform')) return;
    event.preventDefault();
    send(event.target);
  });
})();
`;
