/** The script that the node's status page and its desktop window share, with their texts in both languages. */

const en = {
  title: 'Tarvesk: dead-drop node',
  about: 'Encrypted storage on the way. The node can’t see the contents.',
  nodeId: 'Node ID (public key)',
  address: 'Listening',
  uptime: 'Running for',
  version: 'Version',
  blobs: 'Packets kept',
  bytes: 'Space taken',
  mailboxes: 'Mailboxes',
  acks: 'Delivered (ACK)',
  peers: 'Known nodes',
  folder: 'Storage:',
  sealed: 'Senders encrypt everything: the node can never read it.',
  keeps: 'It only keeps sealed packets until their recipient fetches them.',
  online: 'online',
  offline: 'offline',
  faulty: 'online, with a fault',
  claim: 'Tie the node to your account (for rewards 🪙)',
  user: 'your name: user:domain',
  getCode: 'Get the code',
  codeFor: 'Your code: paste it into the app (My nodes → Tie):',
  copy: 'click it to copy',
  noCode: 'could not get the code',
  sizes: ['B', 'KB', 'MB', 'GB'],
  times: ['d', 'h', 'm'],
};

/**
 * The type demands the same keys as in `en`, but not the same length of lists. `sizes` needs four
 * units from the smallest up, and `times` needs days, hours and minutes in this order, because the
 * formatters pick them by position.
 */
const ru: typeof en = {
  title: 'Tarvesk — узел-тайник',
  about: 'Зашифрованное промежуточное хранилище. Содержимое узлу недоступно.',
  nodeId: 'ID узла (публичный ключ)',
  address: 'Слушает',
  uptime: 'Аптайм',
  version: 'Версия',
  blobs: 'Блобов хранится',
  bytes: 'Занято на диске',
  mailboxes: 'Ящиков',
  acks: 'Доставлено (ACK)',
  peers: 'Известно узлов',
  folder: 'Хранилище:',
  sealed: 'Данные зашифрованы отправителем — узел никогда не может их прочитать.',
  keeps: 'Он лишь временно хранит и отдаёт зашифрованные конверты, пока получатель их не заберёт.',
  online: 'онлайн',
  offline: 'офлайн',
  faulty: 'онлайн, но с неполадкой',
  claim: 'Привязать узел к аккаунту (для наград 🪙)',
  user: 'ваш ник: user:domain',
  getCode: 'Получить код',
  codeFor: 'Код привязки — вставьте его в приложении (Мои узлы → Привязать):',
  copy: 'нажмите, чтобы скопировать',
  noCode: 'не удалось получить код',
  sizes: ['Б', 'КБ', 'МБ', 'ГБ'],
  times: ['д', 'ч', 'м'],
};

/**
 * Goes into the page as JSON, so it can hold only plain data: a function in it would be lost. The
 * keys must equal the two-letter language names that the script looks for.
 */
export const TEXTS = { en, ru };

/**
 * The page gets this function as source text, as it does the next two. They may therefore use only
 * their arguments, built-in objects and names that the page script itself defines, not an import
 * or a constant of this module.
 */
export function formatBytes(bytes: number, { sizes }: Pick<typeof en, 'sizes'>): string {
  // Each unit is 2 to the power of 10 times the one before, so a tenth of the binary logarithm
  // gives the unit's index. For 1536 bytes that is 1.06, hence 1, and the result is 1.5 KB. Zero
  // counts as 1 here, since its logarithm is minus infinity. The cap of 3 keeps larger sizes in
  // GB: 1024 ** 4 bytes give 1024.00 GB.
  const power = Math.min(Math.floor(Math.log2(Math.max(bytes, 1)) / 10), 3);
  // Whole bytes have no decimals, KB and MB have one, and GB have two.
  return `${(bytes / 1024 ** power).toFixed([0, 1, 1, 2][power])} ${sizes[power]}`;
}

export function formatUptime(milliseconds: number, { times: [d, h, m] }: Pick<typeof en, 'times'>): string {
  const seconds = Math.floor(milliseconds / 1000);
  const days = Math.floor(seconds / 86400);
  const hours = Math.floor((seconds % 86400) / 3600);
  const minutes = Math.floor((seconds % 3600) / 60);
  // Days and hours are left out when they are zero, but minutes are shown in any case: 90,061,000
  // ms give `1d 1h 1m`, a full day gives `1d 0m`, and anything under a minute gives `0m`.
  return `${days ? `${days}${d} ` : ''}${hours ? `${hours}${h} ` : ''}${minutes}${m}`;
}

/** Translates the node's own error texts, which are in Russian. Other texts stay as they are. */
function inEnglish(reason: string): string {
  // The order matters, because the first match wins: the full disk must stand before the general
  // pattern for a node that keeps nothing, which would match it as well and leave the cause in
  // Russian.
  const known: [RegExp, string][] = [
    [/^порт (\d+) занят или запрещён, .*$/, 'port $1 is in use or forbidden; DD_PORT sets another one'],
    [/^Папка данных (.+) занята другим процессом$/, 'another program uses the data folder $1'],
    [
      /^не задан DD_PUBLIC.*$/,
      'DD_PUBLIC is not set (http://address:port): other nodes and servers don’t find this node',
    ],
    [
      /^DD_PUBLIC «(.*)» не вида .*$/,
      'DD_PUBLIC “$1” is not of the form http://address:port: other nodes and servers don’t find this node',
    ],
    [/^узел ничего не хранит: на диске нет места$/, 'the node keeps nothing: its disk is full'],
    [/^узел ничего не хранит: (.+)$/, 'the node keeps nothing: $1'],
    [/^нужен ник вида .*$/, 'a name of the form user:domain is needed'],
  ];
  const found = known.find(([pattern]) => pattern.test(reason));
  // Each pattern spans the text from start to end, so the translation replaces all of it, and `$1`
  // takes over the captured part, such as the port number or the folder.
  return found ? reason.replace(...found) : reason;
}

/** The script of both pages. An element shows the text that its attribute `data-t` names. */
export const PAGE_SCRIPT = `${formatBytes}
${formatUptime}
${inEnglish}
const language = navigator.languages.map((name) => name.slice(0, 2)).find((name) => name === 'en' || name === 'ru') ?? 'en';
const texts = ${JSON.stringify(TEXTS)}[language];
const reasonText = (reason) => (language === 'en' ? inEnglish(reason) : reason);
document.documentElement.lang = language;
document.title = texts.title;
for (const element of document.querySelectorAll('[data-t]')) element.textContent = texts[element.dataset.t];

/** \`fault\` says why a running node is of no use to others. */
function showState(isOnline, fault) {
  const state = document.getElementById('state');
  state.textContent = !isOnline ? texts.offline : fault ? texts.faulty : texts.online;
  state.classList.toggle('online', isOnline && !fault);
  document.getElementById('fault').textContent = fault ? \`⚠ \${reasonText(fault)}\` : '';
}`;
