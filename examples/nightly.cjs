'use strict';

// Keeps tables small and fast, and makes a backup of all in `data/backup`. Copy this file beside the folder `data`, and
// let cron run it each night, while your programs go on:
//
//   30 3 * * * (/usr/bin/node /srv/app/nightly.cjs || date) 2>&1 | tee -a /srv/app/nightly.log

const fs = require('node:fs');
const { setTimeout: wait } = require('node:timers/promises');
const tamber = require('tamber');

const minutes = 7 * 24 * 60;  // how long changes can be undone; with thousands of writes a day, that takes gigabytes
const backups = 14;  // how many are kept, beside the newest one

async function tidy(database, name) {
  const table = await tamber.databaseOpenTable.call(database, name);
  await tamber.tableCleanupOldVersions.call(table, minutes);  // first, in case the disk is full
  await tamber.tableCompactFiles.call(table, { targetRowsPerFragment: 50_000 });  // leaves larger files alone
}

// Files of tables never change. So links to them will do, which take up no space.
function link(from, to) {
  try {
    if (!fs.statSync(from).isDirectory()) return fs.linkSync(from, to);
    fs.mkdirSync(to, { recursive: true });
    for (const name of new Set(['_versions', ...fs.readdirSync(from)]))  // first: then all files that they need are there
      if (!name.startsWith('.tmp')) link(`${from}/${name}`, `${to}/${name}`);
  } catch (error) {
    if (error.code !== 'ENOENT' || fs.existsSync(from)) throw error;  // else it was removed meanwhile
  }
}

// Copies a table with all its versions into another folder.
function copy(name, folder) {
  fs.rmSync(`${folder}/${name}.tamber`, { recursive: true, force: true });
  link(`data/${name}.tamber`, `${folder}/${name}.tamber`);
}

// Copies the newest version.
async function save(name, folder) {
  copy(name, folder);
  const saved = await tamber.databaseOpenTable.call(await tamber.databaseNew(folder, []), name);
  await tamber.tableCleanupOldVersions.call(saved, 0, true);
  await tamber.tableSearch.call(saved, { _prefilter: true, _filter: '_rowid < 0' }, false);  // fails if a file is missing
  // Others may have removed this version meanwhile, or replaced the table.
  const versions = `${name}.tamber/_versions`;
  const isSame = (file) => fs.statSync(`data/${versions}/${file}`).ino === fs.statSync(`${folder}/${versions}/${file}`).ino;
  if (!fs.readdirSync(`${folder}/${versions}`).every(isSame)) throw new Error('it was made anew meanwhile');
}

// Tries again, since others may replace a table at the same moment. After errors it goes on with the other tables.
async function attempt(name, step, tries = 5) {
  try {
    await step();
  } catch (error) {
    await wait(1000);
    if (tries > 1) return attempt(name, step, tries - 1);
    if (!fs.existsSync(`data/${name}.tamber`)) return;  // it was dropped
    console.error(`${name}: ${error.message}`);
    process.exitCode = 1;
  }
}

async function main() {
  process.chdir(__dirname);  // cron begins elsewhere
  const { uid, gid } = fs.statSync('data');
  if (process.getuid() === 0) {  // what root writes can lock your programs out
    process.setgid(gid);
    process.setuid(uid);
  }

  // Old backups go first, in case the disk is full. They become parts before, since this may be killed.
  fs.mkdirSync('data/backup', { recursive: true });
  const time = (hours) => new Date(Date.now() - hours * 3_600_000).toISOString().replace(/[:.Z]/g, '');
  const find = (pattern) => fs.readdirSync('data/backup').filter((name) => pattern.test(name)).sort().reverse();
  for (const name of find(/^[\d-]+T\d+$/).slice(backups)) fs.renameSync(`data/backup/${name}`, `data/backup/${name}.part`);
  for (const name of find(/^[\d-]+T\d+\.part$/).filter((name) => name < time(12)))
    try {
      fs.rmSync(`data/backup/${name}`, { recursive: true });
    } catch (error) {
      console.error(error.message);  // it may belong to another user; all else must go on
    }

  const database = await tamber.databaseNew('data', [], 0);
  const names = await tamber.databaseTableNames.call(database);
  for (const name of names) await attempt(name, () => tidy(database, name));

  const folder = `data/backup/${time(0)}`;
  fs.mkdirSync(`${folder}.part`);
  for (const name of names) await attempt(name, () => save(name, `${folder}.part`));
  // After an error it stays a part, or a damaged table would take the place of its good backups.
  if (!process.exitCode) fs.renameSync(`${folder}.part`, folder);
}
if (require.main === module) main();
module.exports = { copy };  // to undo a mistake
