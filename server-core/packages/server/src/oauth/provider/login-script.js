// The login page's own script: sends the address, then waits until the app has answered.
const POLL_MS = 1500;
const RETRY_MS = 3000;

const part = (id) => document.getElementById(id);
const { request, key, lasts, errors } = part('login').dataset;
const texts = JSON.parse(errors);
const endsAt = Date.now() + Number(lasts);

function showError({ code, error }) {
  part('error').textContent = texts[code] ?? error;
}

function showNumber(text) {
  part('ask').hidden = true;
  part('confirm').hidden = false;
  part('number').textContent = text;
}

/** Nothing more can come of this page. */
function end(reason) {
  showError(reason);
  part('ask').hidden = true;
  part('confirm').hidden = true;
  part('again').hidden = false;
}

async function ask(path, options) {
  const response = await fetch(`/oauth/authorize/${path}`, options);
  return response.json();
}

async function poll() {
  let answer;
  try {
    answer = await ask(`status?${new URLSearchParams({ req: request, key })}`);
  } catch {
    if (Date.now() > endsAt) end({ code: 'expired' });
    else setTimeout(poll, RETRY_MS);
    return;
  }
  if (answer.redirect) {
    location.replace(answer.redirect);
    return;
  }
  if (answer.final) {
    end(answer);
    return;
  }
  if (answer.status === 'sent' && answer.qr) {
    showNumber('✓');
    part('who').textContent = answer.user;
  }
  setTimeout(poll, POLL_MS);
}

part('ask').addEventListener('submit', async (event) => {
  event.preventDefault();
  part('error').textContent = '';
  part('start').disabled = true;
  try {
    const answer = await ask('start', {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ req: request, key, user: part('user').value }),
    });
    if (answer.error) showError(answer);
    else showNumber(answer.num);
  } catch {
    showError({ code: 'offline' });
  }
  part('start').disabled = false;
});

poll();
