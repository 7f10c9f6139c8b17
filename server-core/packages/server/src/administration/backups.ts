/** What administrators see of the server's own backups. None are made yet, and no answer claims otherwise. */
const OFF = 'Резервное копирование на этом сервере не включено';

export const createBackupsView = () => ({
  state: () => ({
    running: false,
    lastLocal: 0,
    lastLocalBytes: 0,
    lastDrive: 0,
    lastDriveBytes: 0,
    lastError: OFF,
    key: '',
    dir: '',
    local: [],
    drive: [],
  }),
  run: () => ({ ok: false, error: OFF }),
});
