// Combines the hundreds of small files of a build into a few larger ones, so that a phone needs fewer requests.
import { createHash } from 'node:crypto';
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename } from 'node:path';
import { rolldown } from 'rolldown';

/** The files that every page needs. */
const always = [
  'home/components/off-line-banner.component',
  'home/data/start',
  'platform/data/analytics.service',
  'platform/data/debugger-display.service',
];

/**
 * Files that are needed at the same time, in the order in which the app loads the groups. Each group also contains
 * everything that its files import.
 */
const groups = {
  brivelII: {
    visitor: [...always, 'sign-up/pages/welcome-slides.page'],
    // Other pages than home load these icons, too.
    icons: ['shared/home-icons'],
    home: [
      ...always,
      'home/pages/tabs.page',
      'home/pages/home.page',
      'events/components/upcoming-events.component',
    ],
    // Everything that visitors and members need right after their first page has appeared.
    soon: [
      'fundraising/components/rewards-advert.component',
      'home/components/progress-banners.component',
      'home/components/progress-corners.component',
      'home/components/pull-to-refresh.component',
      'platform/components/http-progress.component',
      'platform/data/overlay-controllers',
      'search/components/search-tool.component',
      'settings/components/admin-app-frame.component',
      'settings/components/old-brivel-frame.component',
      'shared/components/mobile-header-search.component',
      'side-menu/components/not-logged-in-side-menu.component',
    ],
    // The menu, and the lists on the other tabs, which people may open as soon as they see the home page.
    tabs: [
      'chats/pages/chats-list.page',
      'chats/pages/no-chat-selected.page',
      'club/pages/club-base.page',
      'events/pages/events.page',
      'events/pages/no-event-selected.page',
      'newsfeed/pages/notifications.page',
      'side-menu/components/side-menu.component',
    ],
    // The pages that people open from the lists on the tabs, and services that listen for changes.
    details: [
      'chats/pages/chat.page',
      'check-in/components/kestro-checkin-from-event.component',
      'events/pages/open-event.page',
      'events/pages/section-calendar.page',
      'newsfeed/components/newsfeed-list.component',
      'newsfeed/data/push-notification.service',
      'payments/invoices/components/quick-links-button.component',
      'search/components/search-results.component',
      'team/pages/team.page',
      'website/components/event-report.component',
    ],
    people: ['member/pages/contact-detail.page'],
  },
  Kestro: {},
};

/** Packages without side effects. If an import takes no names from such a package, it can be removed. */
const PACKAGES_WITHOUT_EFFECTS = /node_modules\/(@angular|@ionic|@ngx-translate|rxjs)\//;
const { sideEffects: sourcesWithEffects } = JSON.parse(readFileSync('package.json', 'utf8'));

const isInPackage = (source) => source.includes('node_modules/');

/** The module that loads the files for each `import()`. */
const FETCHED_MODULE = 'tools/fetched.js';
/** A placeholder in the code. It is replaced by the names of all files that have to be loaded for this one. */
const filesFor = (file) => `filesFor:${file}`;

/** An `import()` in the code of Angular's build. */
const LAZY_IMPORT = /import\("\.\/([\w-]+\.js)"\)/g;

/** A file up to this size doesn't need its own request. It is added to a group that contains the files it imports. */
const MAX_SMALL_FILE_BYTES = 6000;

/**
 * Combines the scripts in the folder of a build.
 *
 * The groups have an order: "first" has the files that run when the app starts, "both" those that visitors and members
 * need, "libraries" the packages that home needs, "homeAndSoon" what else home and the group "soon" share, and then come the
 * groups of the app.
 */
export async function bundle(app, folder) {
  const build = readBuild(folder);
  const groupNames = ['first', 'both', 'libraries', 'homeAndSoon', ...Object.keys(groups[app])];
  const groupOf = assignGroups(app, build, groupNames);
  const textsOfHome = pickTextsOfHome(build, groupOf);
  const chunks = await combineFiles(build, groupNames, groupOf, textsOfHome);

  writeChunks(folder, chunks);
  const entry = chunks.find(({ isEntry }) => isEntry);
  // The early script waits for this link to be loaded.
  const links = [`<link rel="modulepreload" href="${entry.fileName}">`];
  const chunksOfGroups = (...names) => findChunksOfGroups(names, groupOf, chunks, entry);
  const chunksOfHome = chunksOfGroups('both', 'libraries', 'homeAndSoon', 'home');
  const sizeOf = (name) => chunks.find(({ fileName }) => fileName === name).code.length;
  if (chunksOfHome.length) {
    const [english, spanish] = [...textsOfHome.keys()].map((file) => chunkWith(file, chunks).fileName);
    const allTextsOf = (name) => withImports(chunkWith(findTextsFile(build, name), chunks), entry);
    chunksOfHome.sort((one, other) => sizeOf(one) - sizeOf(other));
    const scriptName = await writeEarlyScript(folder, {
      home: chunksOfHome,
      largestLength: sizeOf(chunksOfHome.at(-1)),
      appLength: entry.code.length,
      tabs: chunksOfGroups('soon', 'tabs').filter((file) => !chunksOfHome.includes(file)),
      words: { en: english, es: spanish },
      allWords: { en: allTextsOf('en'), es: allTextsOf('es-whole') },
      socketWorker: findWorker('socket-worker', entry),
      storeWorker: findWorker('store-worker', entry),
    });
    links.push(`<script src="${scriptName}" async></script>`);
  }
  updateIndexPage(folder, build.mainFile, entry.fileName, links);
}

/** Reads the files that Angular's build has created, and what it says about them. */
function readBuild(folder) {
  const { inputs, outputs } = JSON.parse(readFileSync(`${folder}/browser-stats.json`, 'utf8'));
  const files = new Map(Object.entries(outputs).map(([path, output]) => [basename(path), output]));
  const fileNames = [...files.keys()];
  // Angular's build contains imports that only keep the order of files. Find the files that do nothing except for this,
  // so that their imports can be removed.
  const idleFiles = new Set(fileNames.filter((file) => isIdle(files.get(file))));
  const removeIdleImports = (code) =>
    code.replace(/\bimport"\.\/([\w-]+\.js)";/g, (statement, file) => (idleFiles.has(file) ? '' : statement));
  const scripts = new Map(
    fileNames
      .filter((file) => file.endsWith('.js'))
      .map((file) => [file, removeIdleImports(readFileSync(`${folder}/${file}`, 'utf8'))]),
  );
  const mainFile = fileNames.find((file) => /^main-\w+\.js$/.test(file));
  return { folder, sources: Object.keys(inputs), files, scripts, mainFile, removeIdleImports };
}

/** Whether a file does nothing when it is imported. */
function isIdle({ inputs = {} }) {
  return Object.entries(inputs).every(([source, { bytesInOutput }]) => {
    const isOwnSource = source.startsWith('apps/');
    const hasEffects = isOwnSource
      ? sourcesWithEffects.includes(`./${source}`)
      : !PACKAGES_WITHOUT_EFFECTS.test(source);
    return !bytesInOutput || !hasEffects;
  });
}

/** Returns the names of the files that a file imports. */
function importsOf(file, { files, scripts }) {
  const code = scripts.get(file);
  return files
    .get(file)
    .imports.filter(({ kind, path }) => kind === 'import-statement' && code.includes(basename(path)))
    .map(({ path }) => basename(path));
}

/** Returns the files, and everything that they import. */
function collectImports(files, build, collectedFiles = new Set()) {
  for (const file of files) {
    if (!collectedFiles.has(file)) {
      collectedFiles.add(file);
      collectImports(importsOf(file, build), build, collectedFiles);
    }
  }
  return collectedFiles;
}

/** Finds the file of the build that contains a source, such as 'home/pages/home.page'. */
function findFileWith(source, { files }) {
  const path = `apps/brivelII/src/app/${source}.ts`;
  for (const [file, { inputs }] of files) {
    if (inputs && path in inputs) return file;
  }
  throw new Error(`The build has no ${source} any more: see tools/bundle.js`);
}

/** Decides which group contains each file. Files that aren't in the result stay on their own. */
function assignGroups(app, build, groupNames) {
  const groupOf = new Map();
  const addToGroup = (files, group) => {
    for (const file of files) {
      if (!groupOf.has(file)) {
        groupOf.set(file, group);
      }
    }
  };
  const filesOfGroups = Object.entries(groups[app]).map(([group, sources]) => {
    const files = sources.map((source) => findFileWith(source, build));
    return [group, collectImports(files, build)];
  });
  addToGroup(collectImports([build.mainFile], build), 'first');
  // Files that several of these groups need form their own groups, so that nobody has to load pages that only the others
  // need.
  const { visitor, home, soon } = Object.fromEntries(filesOfGroups);
  if (home) {
    const isForMembers = (file) => home.has(file) || soon.has(file);
    const isLibrary = (file) => Object.keys(build.files.get(file).inputs).every(isInPackage);
    const isSoonNeeded = (file) => soon.has(file);
    addToGroup([...visitor].filter(isForMembers), 'both');
    addToGroup([...home].filter(isLibrary), 'libraries');
    addToGroup([...home].filter(isSoonNeeded), 'homeAndSoon');
  }
  filesOfGroups.forEach(([group, files]) => addToGroup(files, group));
  addSmallFiles(build, groupNames, groupOf);
  return groupOf;
}

/** Adds small files to the groups. A small file may import another one, so this is repeated until nothing changes. */
function addSmallFiles(build, groupNames, groupOf) {
  const smallFiles = [...build.files.keys()].filter((file) => {
    const isSmall = build.files.get(file).bytes <= MAX_SMALL_FILE_BYTES;
    return isSmall && /^chunk-\w+\.js$/.test(file);
  });
  let hasChanged = true;
  while (hasChanged) {
    hasChanged = false;
    for (const file of smallFiles) {
      const group = groupOf.has(file) ? undefined : findGroupForSmallFile(file, build, groupNames, groupOf);
      if (group) {
        groupOf.set(file, group);
        hasChanged = true;
      }
    }
  }
}

function findGroupForSmallFile(file, build, groupNames, groupOf) {
  const importedGroups = importsOf(file, build).map((other) => groupNames.indexOf(groupOf.get(other)));
  const importsFileWithoutGroup = importedGroups.includes(-1);
  if (importsFileWithoutGroup) return undefined;

  const { inputs, bytes } = build.files.get(file);
  const isIonic = Object.keys(inputs).every((source) => source.includes('@ionic/core/'));
  const firstGroups = [groupNames.indexOf('first'), groupNames.indexOf('both')];
  const needsOnlyFirstGroups = importedGroups.every((group) => firstGroups.includes(group));
  const hasHome = groupNames.includes('home');
  // Ionic loads its code for taps and keys as soon as a page is visible.
  if (hasHome && isIonic && bytes < 3000 && needsOnlyFirstGroups) return 'both';
  if (!importedGroups.length) return undefined;

  const hasOwnCode = Object.values(inputs).some(({ bytesInOutput }) => bytesInOutput > 0);
  if (!hasOwnCode) return groupNames[Math.max(...importedGroups)];
  // People have to wait for the first groups, so add no code to them.
  return needsOnlyFirstGroups ? undefined : groupNames.at(-1);
}

/** Finds the file with the texts of a language. `name` is the name of its source in the folder `i18n`. */
function findTextsFile({ files }, name) {
  const source = `apps/brivelII/src/app/i18n/${name}.ts`;
  return [...files.keys()].find((file) => files.get(file).entryPoint === source);
}

/** Returns the texts that home and the tabs need, by the file that contains all texts of this language. */
function pickTextsOfHome(build, groupOf) {
  const groupsOfHome = ['first', 'both', 'libraries', 'homeAndSoon', 'home', 'soon', 'tabs'];
  const filesOfHome = [...groupOf.keys()].filter((file) => groupsOfHome.includes(groupOf.get(file)));
  const codeOfHome = filesOfHome.map((file) => build.scripts.get(file)).join('\n');
  const textsOfHome = new Map();
  for (const language of ['en', 'es']) {
    const file = findTextsFile(build, `${language}-home`);
    if (file) {
      const dictionaries = build.sources.filter((path) => path.endsWith(`/${language}.json`));
      textsOfHome.set(file, pickUsedTexts(dictionaries, codeOfHome));
    }
  }
  return textsOfHome;
}

/** Combines the files of each group into larger ones. Returns these new files, which aren't written yet. */
async function combineFiles(build, groupNames, groupOf, textsOfHome) {
  const rolldownBuild = await rolldown({
    input: `${build.folder}/${build.mainFile}`,
    plugins: [createGroupPlugin(build, groupNames, groupOf, textsOfHome)],
    // Angular's build has already removed unused code. Doing this again could change the order in which modules run.
    treeshake: false,
    logLevel: 'warn',
  });
  const isInGroup = (id, group) => {
    const isStartModule = id.endsWith(FETCHED_MODULE) || id.endsWith('src/app/startup/cache-script.ts');
    if (group === 'first' && isStartModule) return true;
    return groupOf.get(basename(id)) === group || id.endsWith(`/${group}.group`);
  };
  const { output } = await rolldownBuild.generate({
    format: 'esm',
    minify: true,
    hashCharacters: 'base36',
    entryFileNames: 'main-[hash].js',
    chunkFileNames: 'chunk-[hash].js',
    codeSplitting: {
      groups: groupNames.map((group, index) => ({
        name: group,
        priority: groupNames.length - index,
        test: (id) => isInGroup(id, group),
      })),
    },
  });
  return output;
}

/**
 * If code loads a file of a group with `import()`, this plugin makes it load the whole group. Otherwise, the build would
 * create an extra file for each of these imports.
 */
function createGroupPlugin(build, groupNames, groupOf, textsOfHome) {
  const lazyFilesOf = findLazyFiles(build, groupNames, groupOf);
  const nameOf = (file) => file.replace(/\W/g, '_');
  return {
    name: 'groups',
    resolveId(id) {
      const [, group] = /^group:(.*)$/.exec(id) ?? [];
      return group ? { id: `${build.folder}/${group}.group` } : undefined;
    },
    load(id) {
      const texts = textsOfHome.get(basename(id));
      if (texts) return `export default ${JSON.stringify(texts)};`;

      const [, group] = /(\w+)\.group$/.exec(id) ?? [];
      if (!group) return undefined;
      const files = [...lazyFilesOf.get(group)];
      const imports = files.map((file) => `import * as ${nameOf(file)} from './${file}';`);
      return [...imports, `export { ${files.map(nameOf).join(', ')} };`].join('\n');
    },
    transform(code) {
      const newCode = build.removeIdleImports(code).replace(LAZY_IMPORT, (lazyImport, file) => {
        const group = groupOf.get(file);
        if (!group) return `fetchedFiles("${filesFor(file)}",()=>${lazyImport})`;
        const groupFiles = filesFor(`${group}.group`);
        return `fetchedFiles("${groupFiles}",()=>import("group:${group}")).then((group)=>group.${nameOf(file)})`;
      });
      const usesFetchedModule = newCode.includes('fetchedFiles(');
      if (!usesFetchedModule) return newCode;
      return `import{fetched as fetchedFiles}from"${process.cwd()}/${FETCHED_MODULE}";${newCode}`;
    },
  };
}

/** Returns the files of each group that are loaded with `import()`. */
function findLazyFiles({ scripts }, groupNames, groupOf) {
  const lazyFilesOf = new Map(groupNames.map((group) => [group, new Set()]));
  for (const code of scripts.values()) {
    for (const [, file] of code.matchAll(LAZY_IMPORT)) {
      lazyFilesOf.get(groupOf.get(file))?.add(file);
    }
  }
  return lazyFilesOf;
}

/** Returns the new file that contains a file of Angular's build. */
function chunkWith(file, chunks) {
  return chunks.find(({ modules = {} }) => Object.keys(modules).some((id) => basename(id) === file));
}

/** Returns the names of a new file and of everything that it imports. */
function collectChunks(fileName, chunks, collectedNames = new Set()) {
  if (!collectedNames.has(fileName)) {
    collectedNames.add(fileName);
    const { imports } = chunks.find((chunk) => chunk.fileName === fileName);
    imports.forEach((importedName) => collectChunks(importedName, chunks, collectedNames));
  }
  return collectedNames;
}

/** Replaces the scripts of Angular's build with the new ones. */
function writeChunks(folder, chunks) {
  const oldScripts = readdirSync(folder).filter((file) => /^(chunk|main)-\w+\.js$/.test(file));
  oldScripts.forEach((file) => rmSync(`${folder}/${file}`));
  rmSync(`${folder}/browser-stats.json`);
  for (const chunk of chunks) {
    writeFileSync(`${folder}/${chunk.fileName}`, insertFileNames(chunk, chunks));
  }
}

/** Replaces the placeholders in the code with the names of the files that aren't loaded yet when this code runs. */
function insertFileNames({ fileName, code }, chunks) {
  const loadedNames = collectChunks(fileName, chunks);
  return code.replace(/filesFor:([\w.-]+)/g, (_, file) => {
    const neededNames = [...collectChunks(chunkWith(file, chunks).fileName, chunks)];
    return neededNames.filter((name) => !loadedNames.has(name)).join(' ');
  });
}

/** Returns the names of a new file and its imports, without the script with which the app starts. */
function withImports({ fileName, imports }, entry) {
  return [fileName, ...imports.filter((file) => file !== entry.fileName)];
}

function findChunksOfGroups(names, groupOf, chunks, entry) {
  const fileNames = names.flatMap((name) => {
    const firstFile = [...groupOf.keys()].find((file) => groupOf.get(file) === name);
    return firstFile ? withImports(chunkWith(firstFile, chunks), entry) : [];
  });
  return [...new Set(fileNames)];
}

/** Finds the script of a worker, which is named in the script with which the app starts. */
function findWorker(name, entry) {
  const pattern = new RegExp(`\\b(worker-\\w+\\.js).{0,60}name:.${name}`);
  const [, script] = pattern.exec(entry.code) ?? [];
  if (!script) throw new Error(`The first script doesn't name the ${name} any more: see tools/bundle.js`);
  return script;
}

/**
 * Builds the script that loads all files of the home page at once. In the meantime, it already connects to the server.
 * Returns the name of the script.
 */
async function writeEarlyScript(folder, files) {
  const build = await rolldown({
    input: 'apps/brivelII/src/app/startup/load-home-early.ts',
    tsconfig: 'tsconfig.json',
    transform: { define: { files: JSON.stringify(files) } },
  });
  const { output } = await build.generate({ format: 'iife', minify: true });
  const [{ code }] = output;
  const hash = createHash('sha256').update(code).digest('hex').slice(0, 8);
  const name = `ahead-${hash}.js`;
  writeFileSync(`${folder}/${name}`, code);
  return name;
}

function updateIndexPage(folder, oldMainFile, newMainFile, links) {
  const path = `${folder}/index.html`;
  const page = readFileSync(path, 'utf8')
    .replace(/<link rel="modulepreload"[^>]*>/g, '')
    .replace(oldMainFile, newMainFile)
    .replace('</head>', `${links.join('')}</head>`);
  writeFileSync(path, page);
}

/** Returns only the texts whose keys appear in the code. The code may contain a whole key or only its beginning. */
function pickUsedTexts(dictionaries, code) {
  const quotedTexts = [...code.matchAll(/(["'`])((?:(?!\1)[^\n\\]){1,80})\1/g)].map(([, , text]) => text);
  const usedKeys = new Set([
    ...code.match(/[a-z][\w-]*(\.[\w-]+)+/gi),
    ...quotedTexts,
    // An apostrophe in a text looks like the start of a string, so the search above misses some strings after it. This
    // one finds them.
    ...code.match(/(?<=(["'`]))[^"'`\n\\]{1,80}(?=\1)/g),
  ]);
  const usedBeginnings = new Set(code.match(/(?<=["'`])[a-z][\w-]*(\.[\w-]+)*\.(?=["'`]|\$\{)/gi));

  const pickTexts = (texts, keyOfTexts) => {
    const pickedTexts = {};
    for (const [name, textOrGroup] of Object.entries(texts)) {
      const key = `${keyOfTexts}${name}`;
      if (typeof textOrGroup === 'string') {
        if (usedKeys.has(key)) {
          pickedTexts[name] = textOrGroup;
        }
        continue;
      }
      const isWholeGroupUsed = usedBeginnings.has(`${key}.`);
      const group = isWholeGroupUsed ? textOrGroup : pickTexts(textOrGroup, `${key}.`);
      if (Object.keys(group).length > 0) {
        pickedTexts[name] = group;
      }
    }
    return pickedTexts;
  };
  return dictionaries.map((path) => pickTexts(JSON.parse(readFileSync(path, 'utf8')), ''));
}
