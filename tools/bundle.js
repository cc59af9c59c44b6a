// Combines the hundreds of small files of a build into a few larger ones, so that a phone needs fewer requests.
import { createHash } from 'node:crypto';
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename } from 'node:path';
import { rolldown } from 'rolldown';

/** The files that every page needs. */
const always = [
  'home/components/off-line-banner.component',
  'home/components/progress-banners.component',
  'home/components/progress-corners.component',
  'home/data/start',
  'platform/components/http-progress.component',
  'platform/data/analytics.service',
  'platform/data/debugger-display.service',
  'settings/components/admin-app-frame.component',
  'settings/components/old-brivel-frame.component',
  'side-menu/components/not-logged-in-side-menu.component',
];

/**
 * Files that are needed at the same time, in the order in which the app loads the groups. Each group also contains
 * everything that its files import.
 */
const groups = {
  brivelII: {
    visitor: [...always, 'sign-up/pages/welcome-slides.page'],
    home: [
      ...always,
      'home/pages/tabs.page',
      'home/pages/home.page',
      'events/components/upcoming-events.component',
      'search/components/search-tool.component',
      'side-menu/components/side-menu.component',
    ],
    // The lists on the other tabs, which people may open as soon as they see the home page.
    tabs: [
      'chats/pages/chats-list.page',
      'chats/pages/no-chat-selected.page',
      'club/pages/club-base.page',
      'events/pages/events.page',
      'events/pages/no-event-selected.page',
      'newsfeed/pages/notifications.page',
    ],
    // The pages that people open from the lists on the tabs, and services that listen for changes.
    details: [
      'chats/pages/chat.page',
      'events/pages/open-event.page',
      'events/pages/section-calendar.page',
      'newsfeed/components/newsfeed-list.component',
      'newsfeed/data/push-notification.service',
      'payments/invoices/components/quick-links-button.component',
      'search/components/search-results.component',
      'team/pages/team.page',
    ],
    people: ['member/pages/contact-detail.page'],
  },
  Kestro: {},
};

/** Packages without side effects. If an import takes no names from such a package, it can be removed. */
const packages = /node_modules\/(@angular|@ionic|@ngx-translate|rxjs)\//;
const { sideEffects } = JSON.parse(readFileSync('package.json', 'utf8'));

/** The module that loads the files for each `import()`. `filesFor:…` is a placeholder for the names of these files. */
const fetched = 'tools/fetched.js';
const filesFor = (file) => `filesFor:${file}`;

/** A file up to this size doesn't need its own request. It is added to a group that contains the files it imports. */
const SMALL = 6000;

export async function bundle(app, folder) {
  const { inputs: graph, outputs } = JSON.parse(readFileSync(`${folder}/stats.json`, 'utf8'));
  const files = new Map(Object.entries(outputs).map(([path, output]) => [basename(path), output]));
  // Angular's build contains imports that only keep the order of files. Find the files that do nothing except for this,
  // so that their imports can be removed.
  const idle = new Set(
    [...files.keys()].filter((file) =>
      Object.entries(files.get(file).inputs ?? {}).every(
        ([source, { bytesInOutput }]) =>
          !bytesInOutput ||
          packages.test(source) ||
          (source.startsWith('apps/') && !sideEffects.includes(`./${source}`)),
      ),
    ),
  );
  const withoutIdle = (code) =>
    code.replace(/\bimport"\.\/([\w-]+\.js)";/g, (all, file) => (idle.has(file) ? '' : all));
  const texts = new Map(
    [...files.keys()]
      .filter((file) => file.endsWith('.js'))
      .map((file) => [file, withoutIdle(readFileSync(`${folder}/${file}`, 'utf8'))]),
  );
  const imported = (file) =>
    files
      .get(file)
      .imports.filter(
        ({ kind, path }) => kind === 'import-statement' && texts.get(file).includes(basename(path)),
      )
      .map(({ path }) => basename(path));
  const fileOf = (source) => {
    const path = `apps/brivelII/src/app/${source}.ts`;
    const found = [...files].find(([, { inputs }]) => inputs && path in inputs)?.[0];
    if (!found) throw new Error(`The build has no ${source} any more: see tools/bundle.js`);
    return found;
  };

  const main = [...files.keys()].find((file) => /^main-\w+\.js$/.test(file));
  const groupOf = new Map();
  const closure = (roots, found = new Set()) => {
    for (const file of roots) if (!found.has(file)) closure(imported(file), found.add(file));
    return found;
  };
  const join = (found, group) => found.forEach((file) => groupOf.has(file) || groupOf.set(file, group));
  const needed = Object.entries(groups[app]).map(([group, sources]) => [group, closure(sources.map(fileOf))]);
  join(closure([main]), 'first');
  // Visitors and members both need these files. They form their own group, so that nobody has to load pages that only
  // the others need.
  const [[, visitor] = [], [, home] = []] = needed;
  if (home) join(new Set([...visitor].filter((file) => home.has(file))), 'both');
  for (const [group, found] of needed) join(found, group);
  const order = ['first', 'both', ...Object.keys(groups[app])];
  const small = [...files].filter(([file, { bytes }]) => /^chunk-\w+\.js$/.test(file) && bytes <= SMALL);
  for (let joined = true; joined;) {
    joined = false;
    for (const [file, { inputs, bytes }] of small) {
      const handsOn = Object.values(inputs).every(({ bytesInOutput }) => !bytesInOutput);
      const needs = imported(file).map((next) => order.indexOf(groupOf.get(next)));
      if (groupOf.has(file) || needs.includes(-1)) continue;
      // Ionic loads its code for taps and keys as soon as a page is visible.
      if (
        home &&
        bytes < 3000 &&
        needs.every((need) => need < 2) &&
        Object.keys(inputs).every((source) => source.includes('@ionic/core/'))
      ) {
        groupOf.set(file, 'both');
        joined = true;
        continue;
      }
      if (!needs.length) continue;
      const last = Math.max(...needs);
      // People have to wait for the first groups. Only add a file to them if it has no code of its own.
      if (last < 2 && !handsOn) continue;
      groupOf.set(file, handsOn ? order[last] : order.at(-1));
      joined = true;
    }
  }

  // If code loads a file of a group with `import()`, make it load the whole group. Otherwise, the build would create an
  // extra file for each of these imports.
  const lazy = /import\("\.\/([\w-]+\.js)"\)/g;
  const asked = new Map(order.map((group) => [group, new Set()]));
  for (const text of texts.values()) {
    for (const [, next] of text.matchAll(lazy)) asked.get(groupOf.get(next))?.add(next);
  }

  const ofHomeOrTabs = [...groupOf].filter(([, group]) => ['first', 'both', 'home', 'tabs'].includes(group));
  const wordsIn = (name) =>
    [...files].find(([, { entryPoint }]) => entryPoint === `apps/brivelII/src/app/i18n/${name}.ts`)?.[0];
  const wordsOfHome = new Map(
    ['en', 'es'].flatMap((language) => {
      const file = wordsIn(`${language}-home`);
      if (!file) return [];
      const dictionaries = Object.keys(graph).filter((path) => path.endsWith(`/${language}.json`));
      return [[file, words(dictionaries, ofHomeOrTabs.map(([file]) => texts.get(file)).join('\n'))]];
    }),
  );
  const nameOf = (file) => file.replace(/\W/g, '_');
  const plugin = {
    name: 'groups',
    resolveId: (id) => (id.startsWith('group:') ? { id: `${folder}/${id.slice(6)}.group` } : undefined),
    load(id) {
      const ofHome = wordsOfHome.get(basename(id));
      if (ofHome) return `export default ${JSON.stringify(ofHome)};`;
      const [, group] = /(\w+)\.group$/.exec(id) ?? [];
      if (!group) return undefined;
      const members = [...asked.get(group)];
      return [
        ...members.map((file) => `import * as ${nameOf(file)} from './${file}';`),
        `export { ${members.map(nameOf).join(', ')} };`,
      ].join('\n');
    },
    transform(code) {
      const led = withoutIdle(code).replace(lazy, (all, file) => {
        const group = groupOf.get(file);
        if (!group) return `fetchedFiles("${filesFor(file)}",()=>${all})`;
        const files = filesFor(`${group}.group`);
        return `fetchedFiles("${files}",()=>import("group:${group}")).then((group)=>group.${nameOf(file)})`;
      });
      return led.includes('fetchedFiles(')
        ? `import{fetched as fetchedFiles}from"${process.cwd()}/${fetched}";${led}`
        : led;
    },
  };

  const build = await rolldown({
    input: `${folder}/${main}`,
    plugins: [plugin],
    // Angular's build has already removed unused code. Doing this again could change the order in which modules run.
    treeshake: false,
    logLevel: 'warn',
  });
  const { output } = await build.generate({
    format: 'esm',
    minify: true,
    hashCharacters: 'base36',
    entryFileNames: 'main-[hash].js',
    chunkFileNames: 'chunk-[hash].js',
    codeSplitting: {
      groups: order.map((group, index) => ({
        name: group,
        priority: order.length - index,
        test: (id) =>
          groupOf.get(basename(id)) === group ||
          id.endsWith(`/${group}.group`) ||
          (group === 'first' && (id.endsWith(fetched) || id.endsWith('src/app/startup/cache-script.ts'))),
      })),
    },
  });

  const holding = (file) =>
    output.find(({ modules }) => Object.keys(modules ?? {}).some((id) => basename(id) === file));
  const withAll = (name, found = new Set()) => {
    if (found.has(name)) return found;
    found.add(name);
    output.find(({ fileName }) => fileName === name).imports.forEach((next) => withAll(next, found));
    return found;
  };
  const withNames = ({ fileName, code }) => {
    const there = withAll(fileName);
    return code.replace(/filesFor:([\w.-]+)/g, (_, file) =>
      [...withAll(holding(file).fileName)].filter((name) => !there.has(name)).join(' '),
    );
  };

  for (const file of readdirSync(folder))
    if (/^(chunk|main)-\w+\.js$/.test(file)) rmSync(`${folder}/${file}`);
  for (const chunk of output) writeFileSync(`${folder}/${chunk.fileName}`, withNames(chunk));
  rmSync(`${folder}/stats.json`);
  const entry = output.find(({ isEntry }) => isEntry);
  let links = entry.imports.map((file) => `<link rel="modulepreload" href="${file}">`).join('');
  const withImports = (chunk) => [
    chunk.fileName,
    ...chunk.imports.filter((file) => !entry.imports.includes(file)),
  ];
  const chunksOf = (...groups) => {
    const firstOfEach = groups.flatMap((group) => [...groupOf].find(([, its]) => its === group)?.[0] ?? []);
    return [...new Set(firstOfEach.flatMap((file) => withImports(holding(file))))];
  };
  const ofHome = chunksOf('both', 'home');
  if (ofHome.length) {
    const early = output.filter(({ fileName }) => entry.imports.includes(fileName));
    const worker = (name) => {
      const named = new RegExp(`\\b(worker-\\w+\\.js).{0,60}name:.${name}`);
      const [found] = early.flatMap(({ code }) => named.exec(code)?.[1] ?? []);
      if (!found) throw new Error(`The first files don't name the ${name} any more: see tools/bundle.js`);
      return found;
    };
    const [en, es] = [...wordsOfHome.keys()].map((file) => holding(file).fileName);
    const code = await ahead({
      home: ofHome,
      tabs: chunksOf('tabs').filter((file) => !ofHome.includes(file)),
      words: { en, es },
      allWords: { en: withImports(holding(wordsIn('en'))), es: withImports(holding(wordsIn('es-whole'))) },
      socketWorker: worker('socket-worker'),
      storeWorker: worker('store-worker'),
    });
    const name = `ahead-${createHash('sha256').update(code).digest('hex').slice(0, 8)}.js`;
    writeFileSync(`${folder}/${name}`, code);
    links += `<script src="${name}" async></script>`;
  }
  const page = readFileSync(`${folder}/index.html`, 'utf8')
    .replace(/<link rel="modulepreload"[^>]*>/g, '')
    .replace(main, entry.fileName)
    .replace('</head>', `${links}</head>`);
  writeFileSync(`${folder}/index.html`, page);
}

/**
 * Builds the script that loads all files of the home page at once. In the meantime, it already connects to the server.
 */
async function ahead(files) {
  const build = await rolldown({
    input: 'apps/brivelII/src/app/startup/load-home-early.ts',
    tsconfig: 'tsconfig.json',
    transform: { define: { files: JSON.stringify(files) } },
  });
  const { output } = await build.generate({ format: 'iife', minify: true });
  return output[0].code;
}

/** Returns only the texts whose keys appear in the code. The code may contain a whole key or only its beginning. */
function words(dictionaries, code) {
  const named = new Set([
    ...code.match(/[a-z][\w-]*(\.[\w-]+)+/gi),
    ...[...code.matchAll(/(["'`])((?:(?!\1)[^\n\\]){1,80})\1/g)].map(([, , text]) => text),
    // An apostrophe in a text looks like the start of a string, so the search above misses some strings after it. This
    // one finds them.
    ...code.match(/(?<=(["'`]))[^"'`\n\\]{1,80}(?=\1)/g),
  ]);
  const begun = new Set(code.match(/(?<=["'`])[a-z][\w-]*(\.[\w-]+)*\.(?=["'`]|\$\{)/gi));
  const pick = (texts, path) =>
    Object.fromEntries(
      Object.entries(texts).flatMap(([name, text]) => {
        const key = path + name;
        if (typeof text === 'string') return named.has(key) ? [[name, text]] : [];
        const picked = begun.has(`${key}.`) ? text : pick(text, `${key}.`);
        return Object.keys(picked).length ? [[name, picked]] : [];
      }),
    );
  return dictionaries.map((path) => pick(JSON.parse(readFileSync(path, 'utf8')), ''));
}
