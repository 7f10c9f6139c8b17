// The login page's own script: sends the address, then waits until the app has answered.
const POLL_MS = 1500;
const RETRY_MS = 3000;

const part = (id) => document.getElementById(id);
const { request } = part('login').dataset;

function showError(text) {
  part('error').textContent = text;
}

function showNumber(text) {
  part('ask').hidden = true;
  part('confirm').hidden = false;
  part('number').textContent = text;
}

async function ask(path, options) {
  const response = await fetch(`/oauth/authorize/${path}`, options);
  return response.json();
}

async function poll() {
  let answer;
  try {
    answer = await ask(`status?req=${encodeURIComponent(request)}`);
  } catch {
    setTimeout(poll, RETRY_MS);
    return;
  }
  if (answer.redirect) {
    location.replace(answer.redirect);
    return;
  }
  if (answer.status === 'sent' && answer.qr) showNumber('✓');
  if (answer.error) showError(answer.error);
  if (answer.final) {
    // Nothing more can come of this page.
    part('ask').hidden = true;
    part('confirm').hidden = true;
    return;
  }
  setTimeout(poll, POLL_MS);
}

part('ask').addEventListener('submit', async (event) => {
  event.preventDefault();
  showError('');
  part('start').disabled = true;
  try {
    const answer = await ask('start', {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ req: request, user: part('user').value }),
    });
    if (answer.error) showError(answer.error);
    else showNumber(answer.num);
  } catch {
    showError('Нет связи с сервером входа — попробуйте ещё раз');
  }
  part('start').disabled = false;
});

poll();
