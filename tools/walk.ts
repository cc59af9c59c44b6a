// Opens the app as one person, taps everything once, and lists all problems such as buttons that do nothing:
//   npm run walk -- "Noor Haddad" --width wide --lang es --club tern --minutes 20 --from /app/events
// The name "new" stands for the founder of a new club. More options:
//   --without /app/vimbly            skips addresses that begin with this
//   --within /app/vimbly,/app/media  visits only addresses that begin with one of these
//   --skip "Your profile"            skips buttons with this name
//   --at 4                           uses four browsers at the same time
//   --each                           prints each tap
//   --watch                          uses the watch build instead of the finished one
// Pages are recognised by their address without numbers, and dialogs by their heading. Only a few of many similar
// elements are tapped, such as the members in a list.
import { MINUTE_MS } from '@common/time';
import { type Browser, chromium, type Page } from '@playwright/test';
import { readdirSync, readFileSync } from 'node:fs';
import { parseArgs } from 'node:util';
import { serve } from '../apps/server/src/serve';
import { createClub } from '../e2e/new-club';
import { rememberLogin } from '../e2e/sign-in';
import config from '../playwright.config';
import { type Control, watchTaps } from './walk/page';

const text = { type: 'string' } as const;
const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    width: text,
    lang: text,
    club: text,
    minutes: text,
    from: text,
    without: text,
    within: text,
    skip: text,
    at: text,
    watch: { type: 'boolean' },
    each: { type: 'boolean' },
  },
});
const who = positionals[0] ?? 'Noor Haddad';
const { width = 'phone', lang = 'en', minutes = '20', from = '/app/dashboard' } = values;
const use = config.projects?.find(({ name }) => name === width)?.use;
const until = Date.now() + Number(minutes) * MINUTE_MS;

const isElsewhere = (address: string) =>
  (!!values.without && address.startsWith(values.without)) ||
  (!!values.within && !values.within.split(',').some((begin) => address.startsWith(begin)));

const plain = (words: string) => words.replace(/\d+/g, 'N').replace(/\s+/g, ' ').trim();
const told = new Map<string, string>();
const begun = Date.now();
let taps = 0;
let pictures = 0;
/** The number of browsers that are still working. They may find new pages for the others. */
let atWork = 0;
function tell(kind: string, way: string, more = ''): void {
  const known = plain(`${kind} ${more || way}`);
  if (told.has(known)) return;
  told.set(known, way);
  console.log(`${kind}: ${more && `${more}  <-  `}${way}`);
}

/**
 * The translation keys of all areas, and the English texts that exist in Spanish, too. If a key or, in Spanish, one of
 * these English texts appears on a page, a translation is missing.
 */
const keys = new Set<string>();
const foreign = new Set<string>();
function learn(english: object, own: object, path: string): void {
  for (const [name, value] of Object.entries(english)) {
    const translated = (own as Record<string, unknown>)[name];
    const key = path ? `${path}.${name}` : name;
    if (value && typeof value === 'object') {
      learn(value as object, (translated ?? {}) as object, key);
    } else {
      if (key.includes('.') && key !== value && value !== name) {
        keys.add(key);
      }
      if (typeof value === 'string' && value !== translated && value.length > 3) {
        foreign.add(plain(value));
      }
    }
  }
}
const read = (path: string) => JSON.parse(readFileSync(`apps/brivelII/src/app/${path}`, 'utf8')) as object;
for (const path of readdirSync('apps/brivelII/src/app', { recursive: true, encoding: 'utf8' })) {
  if (path.endsWith('i18n/en.json')) {
    learn(read(path), read(path.replace('en.json', 'es.json')), '');
  }
}

const queue = [{ address: from, way: 'start' }];
const found = new Set([plain(from)]);
const pages = new Set<string>();
/** Everything that was tapped, with the page or dialog that contains it. */
const tapped = new Set<string>();
const alike = new Map<string, number>();
const ends =
  /log ?out|sign out|cerrar sesi|delete (my )?account|eliminar (mi )?cuenta|assume|restart|^español$|^english$/i;
const skipped = values.skip ? new RegExp(values.skip, 'i') : undefined;
const MOST_ALIKE = 3;
/** Buttons that close something. They are tapped last, because the other buttons beside them disappear with them. */
const leaves = /^(done|close|back|cancel|later|listo|cerrar|atrás|cancelar|más tarde)$/i;
const isSame = (one: Control) => (other: Control) => other.name === one.name && other.kind === one.kind;

class Walker {
  private server!: Awaited<ReturnType<typeof serve>>;
  private page!: Page;
  private way = '';
  private port = 0;
  /** How often a tap has opened something outside the page, such as a window, a download or a file picker. */
  private elsewhere = 0;

  constructor(private readonly browser: Browser) {}

  async walk(): Promise<void> {
    while (Date.now() < until) {
      const next = queue.shift();
      if (!next) {
        if (!atWork) return;
        await new Promise((later) => setTimeout(later, 1000));
        continue;
      }
      const known = plain(next.address);
      if (pages.has(known) || isElsewhere(known)) continue;
      pages.add(known);
      const before = taps;
      const start = Date.now();
      atWork++;
      try {
        await this.begin();
        await this.tapAll([next]);
      } catch (error) {
        tell('walk', this.way, String(error).split('\n')[0]);
      }
      atWork--;
      const seconds = Math.round((Date.now() - start) / 1000);
      console.log(`# ${known}: ${taps - before} taps, ${seconds} s; ${queue.length} wait  <-  ${next.way}`);
    }
  }

  /** Starts again with a new device, and with a new server that has only the demo data. */
  private async begin(): Promise<void> {
    for (const context of this.browser.contexts()) {
      await context.close();
    }
    this.server?.close();
    this.server = await serve({ port: this.port, watch: !!values.watch, alwaysThursday: true });
    const { url, world } = this.server;
    this.port = Number(new URL(url).port);
    const context = await this.browser.newContext({
      ...use,
      ...config.use?.contextOptions,
      baseURL: url,
      permissions: config.use?.permissions,
      locale: lang === 'es' ? 'es-ES' : 'en-GB',
    });
    const isNew = who === 'new';
    const club = isNew ? await createClub(world) : values.club;
    await rememberLogin(context, world, isNew ? 'Marta López' : who, club);
    // This file is compiled by a tool that adds calls of `__name()`. This function doesn't exist in the page, so create
    // it.
    await context.addInitScript({ content: 'globalThis.__name ??= (named) => named;' });
    await context.addInitScript(watchTaps);
    const page = await context.newPage();
    this.page = page;
    page.setDefaultTimeout(3000);
    context.on('page', (other) => {
      if (other === page) return;
      this.elsewhere++;
      void other.close().catch(() => undefined);
    });
    page.on('download', () => this.elsewhere++);
    page.on('filechooser', () => this.elsewhere++);
    page.on('dialog', (dialog) => void dialog.accept().catch(() => undefined));
    page.on('pageerror', ({ message }) => {
      if (!/sandboxed/.test(message)) {
        tell('ERROR', this.way, message.slice(0, 200));
      }
    });
    page.on('console', (message) => {
      // Emails are shown in a frame without scripts, which causes this error.
      if (message.type() === 'error' && !/sandboxed/.test(message.text())) {
        tell('CONSOLE', this.way, message.text().slice(0, 200));
      }
    });
  }

  /**
   * Taps everything on a page or in a dialog. `path` starts with the page's address. The buttons after it are those
   * that open the dialog.
   */
  private async tapAll(path: [(typeof queue)[0], ...Control[]], isThere = false): Promise<void> {
    const [{ address }, ...steps] = path;
    // Several buttons may open the same dialog, so recognise it by its heading.
    let inside = steps.length ? plain((await this.look()).layer) : plain(address);
    /** Buttons that have opened another part of the page, each with everything that was visible before. */
    const parts: { opener: Control; before: Control[] }[] = [];
    const keyOf = (one: Control) => `${one.everywhere ? '' : inside} ${plain(one.name)} ${one.kind}`;
    const isLeft = (one: Control) =>
      !tapped.has(keyOf(one)) && !ends.test(one.name) && !skipped?.test(one.name);
    for (let count = 0; count < 150 && Date.now() < until; count++) {
      if (!isThere) {
        if (!(await this.reach(path))) return;
        isThere = true;
        if (steps.length) {
          inside = plain((await this.look()).layer);
        }
        for (const { opener } of parts) {
          const again = (await this.look()).controls.find(isSame(opener));
          if (again && (await this.tap(again))) {
            await this.settle();
          }
        }
      }
      const seen = await this.look();
      const isOutside = (one: Control) => !!parts.at(-1)?.before.some(isSame(one));
      const place = (one: Control) => {
        if (leaves.test(one.name)) return 2;
        return isOutside(one) ? 1 : 0;
      };
      const inOrder = [...seen.controls].sort((one, other) => place(one) - place(other));
      const control = inOrder.find((one) => {
        const group = `${inside} ${one.kind}`;
        const many = seen.controls.filter(({ kind }) => kind === one.kind).length > 9;
        if (!isLeft(one)) return false;

        tapped.add(keyOf(one));
        const before = alike.get(group) ?? 0;
        alike.set(group, before + 1);
        return !many || before < MOST_ALIKE;
      });
      if (!control) return;
      const way = [address, ...steps.map(({ name }) => name), control.name].join(' > ');
      this.way = way;
      if (!control.name) {
        tell('nameless', way, `${inside} ${control.kind}`);
      }
      if (control.name.split(' ').some((word) => keys.has(word))) {
        tell('RAW KEY', way, control.name);
      }
      const before = seen.changes + this.elsewhere;
      taps++;
      if (values.each) {
        console.log(`  ${((Date.now() - begun) / 1000).toFixed(1)} ${way}`);
      }
      if (!(await this.tap(control))) {
        const now = await this.look();
        isThere = now.pathname === seen.pathname && now.layer === seen.layer;
        continue;
      }
      const after = await this.settle();
      while (isOutside(control)) {
        parts.pop();
      }
      if (leaves.test(control.name)) {
        parts.pop();
      }
      const pathname = new URL(this.page.url()).pathname;
      if (pathname !== seen.pathname) {
        if (!/^\/app\b/.test(pathname)) {
          tell('leaves the app', way, pathname);
        } else if (!found.has(plain(pathname))) {
          found.add(plain(pathname));
          queue.push({ address: pathname, way });
        }
        // Go back instead of loading the page again. This is faster, and also tests the back button.
        if (!steps.length) {
          await this.page.goBack().catch(() => undefined);
          await this.settle();
          isThere = new URL(this.page.url()).pathname === seen.pathname && !(await this.look()).layer;
        } else {
          isThere = false;
        }
      } else if (after.layer !== seen.layer) {
        isThere = false;
        const opens = after.layer && after.layers > seen.layers;
        // The dialog has closed. Stop if everything in it was tapped.
        const isDone = steps.length && after.layers < seen.layers && !parts.length;
        if (isDone && !seen.controls.some((one) => isLeft(one) && !leaves.test(one.name))) return;
        if (opens && steps.length < 3) {
          await this.tapAll([...path, control], true);
        }
        const now = await this.look();
        if (opens && now.layer === seen.layer && now.controls.some(isSame(control))) {
          isThere = true;
        } else if (opens && (now.layer === after.layer || (await this.reach([...path, control])))) {
          this.way = way;
          await this.closeTop(after.layers);
          isThere = (await this.look()).layer === seen.layer;
        }
      } else if (
        after.changes + this.elsewhere === before &&
        !/^(call|copy|share|llamar|compartir)/i.test(control.name)
      ) {
        tell('does nothing', way);
      }
      if (!isThere || after.layer !== seen.layer || leaves.test(control.name)) continue;
      const { controls } = await this.look();
      const hasMore = controls.some((one) => !seen.controls.some(isSame(one)));
      if (hasMore) {
        parts.push({ opener: control, before: seen.controls });
      }
    }
  }

  /** Opens the address and taps the buttons of the path again. Returns false if one of them doesn't exist any more. */
  private async reach([{ address }, ...steps]: [{ address: string }, ...Control[]]): Promise<boolean> {
    if (!steps.length) {
      this.way = address;
    }
    await this.page.goto(address).catch(() => undefined);
    await this.page
      .locator('.ion-page:not(.ion-page-hidden, .ion-page-invisible) :is(button, a, ion-item):visible')
      .first()
      .waitFor({ timeout: 10_000 })
      .catch(async () => tell('EMPTY', this.way, `${address} ${await this.picture()}`));
    await this.settle();
    for (const step of steps) {
      const { controls } = await this.look();
      const same = controls.find(isSame(step));
      if (!same || !(await this.tap(same))) return false;
      await this.settle();
    }
    return true;
  }

  private async tap({ at, name }: Control): Promise<boolean> {
    const one = this.page.locator(`[data-walk="${at}"]`).first();
    return one.click({ timeout: 1500 }).then(
      () => true,
      async (error: unknown) => {
        const covers = /<[^>]+>[^\n]* intercepts pointer events/.exec(String(error))?.[0];
        if (covers && !(await this.look()).layer) {
          tell('covered', this.way, `${name}: ${covers.slice(0, 150)}`);
        }
        return false;
      },
    );
  }

  private async look() {
    return this.page.evaluate(() => window.walk.look());
  }

  /** Waits until the page is idle. Reports what is wrong with the page, for example that it never finishes loading. */
  private async settle() {
    const read = () => this.page.evaluate(() => window.walk.rest());
    const again = async () => {
      await this.page.waitForLoadState('domcontentloaded').catch(() => undefined);
      return read();
    };
    // This fails while the page is being replaced by another one, so try again.
    const rest = await read().catch(again).catch(again);
    if (rest.loading) {
      tell('GOES ON LOADING', this.way, `${rest.loading} ${await this.picture()}`);
    }
    if (rest.wider) {
      tell('wider than the screen', this.way, rest.wider);
    }
    for (const words of rest.toasts) {
      tell('toast', this.way, words);
    }
    for (const words of rest.texts) {
      if (/\b(undefined|NaN|null)\b|\[object |\{\{|Invalid Date/.test(words)) {
        tell('ODD TEXT', this.way, words);
      }
      if (keys.has(words)) {
        tell('RAW KEY', this.way, words);
      }
      if (lang === 'es' && foreign.has(plain(words))) {
        tell('english', this.way, words);
      }
    }
    return rest;
  }

  private async picture(): Promise<string> {
    const path = `.cache/pictures/walk-${process.pid}-${++pictures}.png`;
    await this.page.screenshot({ path }).catch(() => undefined);
    return path;
  }

  private async closeTop(layers: number): Promise<void> {
    for (let tries = 0; tries < 5; tries++) {
      const now = await this.look();
      if (now.layers < layers) return;
      const leave = /^(leave|discard|yes|close|don.t save|salir|descartar|sí|cerrar)/i;
      const others =
        /^(cancel|ok|done|back|keep|no\b|not now|skip|later|got it|continue|cancelar|atrás|hecho|volver)/i;
      const button =
        tries &&
        (now.controls.find(({ name }) => leave.test(name)) ??
          now.controls.find(({ name }) => others.test(name)));
      if (button) {
        await this.tap(button);
      } else {
        await this.page.keyboard.press('Escape');
      }
      await this.settle();
    }
    tell('CAN’T BE CLOSED', this.way, `${plain((await this.look()).layer)} ${await this.picture()}`);
  }
}

await Promise.all(
  Array.from({ length: Number(values.at ?? 2) }, async (_, index) => {
    const walker = new Walker(await chromium.launch(config.use?.launchOptions));
    // Start the other browsers later, when the first one has found some pages.
    await new Promise((later) => setTimeout(later, 15_000 * index));
    await walker.walk();
  }),
);
console.log([...pages].sort().join('\n'));
console.log(
  `${who}, ${width}, ${lang}: ${taps} taps on ${pages.size} pages, ${queue.length} left, ${told.size} lines`,
);
process.exit(0);
