/** English translations of the reasons that the application gives in Russian. A reason without one is shown as it is. */
const ENGLISH: readonly (readonly [cause: RegExp, text: string])[] = [
  [/^порт (.+) занят другой программой или запрещён$/, 'port $1 is in use by another program, or forbidden'],
  [/^Папка данных (.+) занята другим процессом$/, 'another program uses the data folder $1'],
  [/^Папка данных (.+) недоступна: .+ \((.+)\)$/, 'the data folder $1 can’t be written ($2)'],
  [/^сервер не отвечает$/, 'the server doesn’t answer'],
  [/^процесс завершился \(код (\d+)\)$/, 'the server ended unexpectedly (code $1)'],
  [/^процесс завершился \(сигнал (\w+)\)$/, 'the server ended unexpectedly (signal $1)'],
  [/^снимок базы не удался: база данных повреждена: (.+)$/, 'the database is damaged: $1'],
  [/^снимок базы не удался: (.+)$/, 'the database can’t be saved: $1'],
  [/^боты не скопированы: (.+)$/, 'the bots can’t be saved: $1'],
  [/^база данных не записывается: (.+)$/, 'the database can’t be written: $1'],
  [
    /^место для файлов занято на (\d+) %, .+$/,
    'files take up $1 % of their room, and a full one takes no new ones: enlarge it',
  ],
  [/^сертификат TLS истёк; .+$/, 'the TLS certificate has expired; a new one counts after a restart'],
  [
    /^сертификат TLS истекает через (-?\d+) дн\.; .+$/,
    'the TLS certificate ends in $1 days; a new one counts after a restart',
  ],
  [/^Bot API НЕ запущен: (.+)$/, 'the bot API could not start: $1'],
  [/^Bot API не отвечает$/, 'the bot API doesn’t answer'],
  [/^на диске осталось (\d+) МБ$/, 'only $1 MB are left on the disk'],
  [/^на диске нет места$/, 'the disk is full'],
  [/^нет доступного манифеста$/, 'no update server could be reached'],
  [/^нет пакета под платформу$/, 'no package for this system'],
  [/^обновление не загружено$/, 'the update has not been downloaded'],
  [/^SHA-256 не совпал — .+$/, 'SHA-256 mismatch: the package is damaged or forged'],
];

export function inEnglish(cause: string): string {
  const known = ENGLISH.find(([pattern]) => pattern.test(cause));
  return known ? cause.replace(...known) : cause;
}
