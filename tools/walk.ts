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
import { wait } from '@common/wait';
import { type Browser, type BrowserContext, chromium, type Page } from '@playwright/test';
import { readdirSync, readFileSync } from 'node:fs';
import { parseArgs } from 'node:util';
import { serve } from '../apps/server/src/serve';
import { createClub } from '../e2e/new-club';
import { rememberLogin } from '../e2e/sign-in';
import config from '../playwright.config';
import { type Control, type IdlePage, type PageState, type PageWithControls, watchTaps } from './walk/page';

const textOption = { type: 'string' } as const;
const { values: options, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    width: textOption,
    lang: textOption,
    club: textOption,
    minutes: textOption,
    from: textOption,
    without: textOption,
    within: textOption,
    skip: textOption,
    at: textOption,
    watch: { type: 'boolean' },
    each: { type: 'boolean' },
  },
});
const personName = positionals[0] ?? 'Noor Haddad';
const { width = 'phone', lang = 'en', minutes = '20', from = '/app/dashboard' } = options;
const device = config.projects?.find(({ name }) => name === width)?.use;
const startTime = Date.now();
const endTime = startTime + Number(minutes) * MINUTE_MS;

/** Buttons that close something. They are tapped last, because the other buttons beside them disappear with them. */
const CLOSING_BUTTONS = /^(done|close|back|cancel|later|listo|cerrar|atrás|cancelar|más tarde)$/i;
/** Buttons that would sign the person out or change the language. They are never tapped. */
const FORBIDDEN_BUTTONS =
  /log ?out|sign out|cerrar sesi|delete (my )?account|eliminar (mi )?cuenta|assume|restart|^español$|^english$/i;
/** Buttons that may open something outside the browser, so it is no fault if nothing happens on the page. */
const BUTTONS_FOR_OTHER_APPS = /^(call|copy|share|llamar|compartir)/i;
const SKIPPED_BUTTONS = options.skip ? new RegExp(options.skip, 'i') : undefined;
/** If a page has more than nine elements with the same structure, only this number of them is tapped. */
const MAX_SIMILAR_TAPS = 3;
const MAX_TAPS_PER_PAGE = 150;
const MAX_NESTED_DIALOGS = 3;

interface PageToVisit {
  address: string;
  /** The taps that led to the page. */
  path: string;
}

const pagesToVisit: PageToVisit[] = [{ address: from, path: 'start' }];
const foundPages = new Set([withoutNumbers(from)]);
const visitedPages = new Set<string>();
/** Everything that was tapped, with the page or dialog that contains it. */
const tappedControls = new Set<string>();
/** How many elements with the same structure were found on the same page. */
const similarControls = new Map<string, number>();
const reportedProblems = new Set<string>();
let tapCount = 0;
let screenshotCount = 0;
/** The number of browsers that are still working. They may find new pages for the others. */
let busyWalkers = 0;

/** Two texts that only differ in their numbers count as the same. */
function withoutNumbers(text: string): string {
  return text.replace(/\d+/g, 'N').replace(/\s+/g, ' ').trim();
}

/** Prints a problem, but only once. */
function reportProblem(kind: string, path: string, details = ''): void {
  const problem = withoutNumbers(`${kind} ${details || path}`);
  if (reportedProblems.has(problem)) return;

  reportedProblems.add(problem);
  console.log(details ? `${kind}: ${details}  <-  ${path}` : `${kind}: ${path}`);
}

/** Whether the options "--without" and "--within" exclude an address. */
function isExcluded(address: string): boolean {
  const { without, within } = options;
  if (without && address.startsWith(without)) return true;
  if (!within) return false;
  return !within.split(',').some((prefix) => address.startsWith(prefix));
}

/** If one of these keys appears on a page, a translation is missing. */
const translationKeys = new Set<string>();
/** English texts that have a Spanish translation. They shouldn't appear on a page in Spanish. */
const translatedTexts = new Set<string>();

interface Texts {
  [name: string]: string | Texts;
}

function collectTexts(english: Texts, spanish: Texts, parentKey = ''): void {
  for (const [name, englishText] of Object.entries(english)) {
    const key = parentKey ? `${parentKey}.${name}` : name;
    const spanishText = spanish[name];
    if (typeof englishText === 'string') {
      collectText(key, englishText, spanishText);
    } else {
      const spanishGroup = typeof spanishText === 'object' ? spanishText : {};
      collectTexts(englishText, spanishGroup, key);
    }
  }
}

function collectText(key: string, englishText: string, spanishText: unknown): void {
  const name = key.split('.').at(-1);
  // Some keys are English texts themselves, so it is no fault if they appear on a page.
  const isKeyAlsoText = englishText === key || englishText === name;
  if (key.includes('.') && !isKeyAlsoText) {
    translationKeys.add(key);
  }
  if (englishText !== spanishText && englishText.length > 3) {
    translatedTexts.add(withoutNumbers(englishText));
  }
}

const appFolder = 'apps/brivelII/src/app';
const readTexts = (path: string) => JSON.parse(readFileSync(`${appFolder}/${path}`, 'utf8')) as Texts;
for (const path of readdirSync(appFolder, { recursive: true, encoding: 'utf8' })) {
  if (path.endsWith('i18n/en.json')) {
    const spanishPath = path.replace('en.json', 'es.json');
    collectTexts(readTexts(path), readTexts(spanishPath));
  }
}

const isSameControl = (one: Control) => (other: Control) =>
  other.name === one.name && other.structure === one.structure;

/** A page, or a dialog on it. */
interface Place {
  address: string;
  /** The buttons that open the dialog. Empty for the page itself. */
  openers: Control[];
  /** The address or the heading of the dialog, without numbers. Several buttons may open the same dialog. */
  name: string;
  /** Parts of the page that were opened with a button, such as a menu. The last one is inside the others. */
  openParts: { opener: Control; controlsBefore: Control[] }[];
  /** False if the page or dialog has to be opened again before the next tap. */
  isOpen: boolean;
}

/** Visits pages in one browser, and taps everything on them. */
class Walker {
  private server!: Awaited<ReturnType<typeof serve>>;
  private page!: Page;
  /** The address of the page and all taps on it until now, to name them in reports. */
  private currentPath = '';
  private port = 0;
  /** How often a tap has opened something outside the page, such as a window, a download or a file picker. */
  private outsideCount = 0;

  constructor(private readonly browser: Browser) {}

  async walk(): Promise<void> {
    while (Date.now() < endTime) {
      const nextPage = pagesToVisit.shift();
      if (nextPage) {
        await this.visit(nextPage);
      } else if (busyWalkers > 0) {
        await wait(1000);
      } else {
        return;
      }
    }
  }

  private async visit({ address, path }: PageToVisit): Promise<void> {
    const pageName = withoutNumbers(address);
    if (visitedPages.has(pageName) || isExcluded(pageName)) return;

    visitedPages.add(pageName);
    const previousTaps = tapCount;
    const visitStart = Date.now();
    busyWalkers++;
    try {
      await this.startOnNewDevice();
      await this.tapAll({ address, openers: [], name: pageName, openParts: [], isOpen: false });
    } catch (error) {
      const [message] = String(error).split('\n');
      reportProblem('walk', this.currentPath, message);
    }
    busyWalkers--;
    const seconds = Math.round((Date.now() - visitStart) / 1000);
    const result = `${tapCount - previousTaps} taps, ${seconds} s; ${pagesToVisit.length} wait`;
    console.log(`# ${pageName}: ${result}  <-  ${path}`);
  }

  /** Starts again with a new device, and with a new server that has only the demo data. */
  private async startOnNewDevice(): Promise<void> {
    for (const context of this.browser.contexts()) {
      await context.close();
    }
    this.server?.close();
    this.server = await serve({ port: this.port, watch: !!options.watch, alwaysThursday: true });
    const { url, world } = this.server;
    this.port = Number(new URL(url).port);
    const context = await this.browser.newContext({
      ...device,
      ...config.use?.contextOptions,
      baseURL: url,
      permissions: config.use?.permissions,
      locale: lang === 'es' ? 'es-ES' : 'en-GB',
    });
    const isFounder = personName === 'new';
    if (isFounder) {
      await rememberLogin(context, world, 'Marta López', await createClub(world));
    } else {
      await rememberLogin(context, world, personName, options.club);
    }
    // This file is compiled by a tool that adds calls of `__name()`. This function doesn't exist in the page, so create
    // it.
    await context.addInitScript({ content: 'globalThis.__name ??= (named) => named;' });
    await context.addInitScript(watchTaps);
    this.page = await context.newPage();
    this.page.setDefaultTimeout(3000);
    this.countOutsideEffects(context, this.page);
    this.reportErrors(this.page);
  }

  private countOutsideEffects(context: BrowserContext, page: Page): void {
    context.on('page', (otherPage) => {
      if (otherPage === page) return;
      this.outsideCount++;
      void otherPage.close().catch(() => undefined);
    });
    page.on('download', () => this.outsideCount++);
    page.on('filechooser', () => this.outsideCount++);
    page.on('dialog', (dialog) => void dialog.accept().catch(() => undefined));
  }

  private reportErrors(page: Page): void {
    // Emails are shown in a frame without scripts, which causes this error.
    const isExpected = (message: string) => message.includes('sandboxed');
    page.on('pageerror', ({ message }) => {
      if (!isExpected(message)) {
        reportProblem('ERROR', this.currentPath, message.slice(0, 200));
      }
    });
    page.on('console', (message) => {
      if (message.type() === 'error' && !isExpected(message.text())) {
        reportProblem('CONSOLE', this.currentPath, message.text().slice(0, 200));
      }
    });
  }

  /** Taps everything on a page or in a dialog, and also in the dialogs that open. */
  private async tapAll(place: Place): Promise<void> {
    for (let taps = 0; taps < MAX_TAPS_PER_PAGE && Date.now() < endTime; taps++) {
      const isOpen = place.isOpen || (await this.openAgain(place));
      if (!isOpen) return;

      const pageBefore = await this.readControls();
      const control = this.chooseNextControl(place, pageBefore.controls);
      if (!control) return;

      const isFinished = await this.tapAndFollow(place, control, pageBefore);
      if (isFinished) return;
    }
  }

  /** Opens a page or dialog, and in it the parts that were open before. Returns false if this isn't possible. */
  private async openAgain(place: Place): Promise<boolean> {
    const isOpened = await this.openAndTap(place.address, place.openers);
    if (!isOpened) return false;

    place.isOpen = true;
    const isDialog = place.openers.length > 0;
    if (isDialog) {
      const { dialog } = await this.readControls();
      place.name = withoutNumbers(dialog);
    }
    for (const { opener } of place.openParts) {
      const { controls } = await this.readControls();
      const sameOpener = controls.find(isSameControl(opener));
      if (sameOpener && (await this.tap(sameOpener))) {
        await this.waitUntilIdle();
      }
    }
    return true;
  }

  /** Opens the address and taps the buttons again. Returns false if one of them doesn't exist any more. */
  private async openAndTap(address: string, buttons: Control[]): Promise<boolean> {
    if (!buttons.length) {
      this.currentPath = address;
    }
    await this.page.goto(address).catch(() => undefined);
    const visibleControls = this.page.locator(
      '.ion-page:not(.ion-page-hidden, .ion-page-invisible) :is(button, a, ion-item):visible',
    );
    try {
      await visibleControls.first().waitFor({ timeout: 10_000 });
    } catch {
      reportProblem('EMPTY', this.currentPath, `${address} ${await this.takeScreenshot()}`);
    }
    await this.waitUntilIdle();
    for (const button of buttons) {
      const { controls } = await this.readControls();
      const sameButton = controls.find(isSameControl(button));
      const isTapped = !!sameButton && (await this.tap(sameButton));
      if (!isTapped) return false;
      await this.waitUntilIdle();
    }
    return true;
  }

  /**
   * Chooses an element that wasn't tapped yet. Those in the part that was opened last come first, and buttons that close
   * something come last.
   */
  private chooseNextControl(place: Place, controls: Control[]): Control | undefined {
    const newControls = controls.filter((control) => !CLOSING_BUTTONS.test(control.name));
    const controlsInOrder = [
      ...newControls.filter((control) => !isOutsideLastPart(place, control)),
      ...newControls.filter((control) => isOutsideLastPart(place, control)),
      ...controls.filter((control) => CLOSING_BUTTONS.test(control.name)),
    ];
    return controlsInOrder.find((control) => {
      if (!isStillToTap(place, control)) return false;

      tappedControls.add(tapKey(place, control));
      const group = `${place.name} ${control.structure}`;
      const tapsInGroup = similarControls.get(group) ?? 0;
      similarControls.set(group, tapsInGroup + 1);
      const groupSize = controls.filter(({ structure }) => structure === control.structure).length;
      return groupSize <= 9 || tapsInGroup < MAX_SIMILAR_TAPS;
    });
  }

  /** Taps an element, and checks what happens. Returns true if the dialog has closed and everything in it was tapped. */
  private async tapAndFollow(place: Place, control: Control, pageBefore: PageWithControls): Promise<boolean> {
    const names = [...place.openers, control].map(({ name }) => name);
    const path = [place.address, ...names].join(' > ');
    this.currentPath = path;
    reportWrongName(place, control, path);

    const changesBefore = pageBefore.changeCount + this.outsideCount;
    countTap(path);
    const isTapped = await this.tap(control);
    if (!isTapped) {
      const page = await this.readControls();
      place.isOpen = page.pathname === pageBefore.pathname && page.dialog === pageBefore.dialog;
      return false;
    }

    const pageAfter = await this.waitUntilIdle();
    const isOtherPage = this.pathname() !== pageBefore.pathname;
    const hasEffect = isOtherPage || pageAfter.changeCount + this.outsideCount !== changesBefore;
    if (!hasEffect && !BUTTONS_FOR_OTHER_APPS.test(control.name)) {
      reportProblem('does nothing', path);
    }
    closeParts(place, control);
    return this.followTap(place, control, pageBefore, pageAfter);
  }

  /** If a tap has opened another page, a dialog or a part of the page, explores it. Returns true as `tapAndFollow()`. */
  private async followTap(
    place: Place,
    control: Control,
    pageBefore: PageWithControls,
    pageAfter: PageState,
  ): Promise<boolean> {
    const isOtherPage = this.pathname() !== pageBefore.pathname;
    const isOtherDialog = pageAfter.dialog !== pageBefore.dialog;
    if (isOtherPage) {
      noteNewPage(this.pathname(), this.currentPath);
      await this.returnToPage(place, pageBefore.pathname);
    } else if (isOtherDialog) {
      place.isOpen = false;
      if (isDialogFinished(place, pageBefore, pageAfter)) return true;
      const isDialogOpened = !!pageAfter.dialog && pageAfter.dialogCount > pageBefore.dialogCount;
      if (isDialogOpened) {
        await this.tapAllInDialog(place, control, pageBefore.dialog, pageAfter);
      }
    }
    if (place.isOpen && !isOtherDialog && !CLOSING_BUTTONS.test(control.name)) {
      await this.rememberOpenPart(place, control, pageBefore.controls);
    }
    return false;
  }

  private pathname(): string {
    return new URL(this.page.url()).pathname;
  }

  /** Goes back instead of loading the page again. This is faster, and also tests the back button. */
  private async returnToPage(place: Place, pathname: string): Promise<void> {
    const isDialog = place.openers.length > 0;
    if (isDialog) {
      place.isOpen = false;
      return;
    }
    await this.page.goBack().catch(() => undefined);
    await this.waitUntilIdle();
    const { dialog } = await this.readControls();
    place.isOpen = this.pathname() === pathname && !dialog;
  }

  /** Taps everything in a dialog that has just opened, and then closes it. */
  private async tapAllInDialog(
    place: Place,
    opener: Control,
    previousDialog: string,
    openedDialog: PageState,
  ): Promise<void> {
    const pathToDialog = this.currentPath;
    const openers = [...place.openers, opener];
    if (openers.length <= MAX_NESTED_DIALOGS) {
      const name = withoutNumbers(openedDialog.dialog);
      await this.tapAll({ address: place.address, openers, name, openParts: [], isOpen: true });
    }
    const page = await this.readControls();
    const isClosed = page.dialog === previousDialog && page.controls.some(isSameControl(opener));
    if (!isClosed) {
      // The dialog has to be open, to test whether people can close it.
      const isOpen = page.dialog === openedDialog.dialog || (await this.openAndTap(place.address, openers));
      if (!isOpen) return;
      this.currentPath = pathToDialog;
      await this.closeTopDialog(openedDialog.dialogCount);
    }
    const { dialog } = await this.readControls();
    place.isOpen = dialog === previousDialog;
  }

  /** If a tap has opened a part of the page, remembers the button, to open this part again when necessary. */
  private async rememberOpenPart(place: Place, opener: Control, controlsBefore: Control[]): Promise<void> {
    const { controls } = await this.readControls();
    const hasNewControls = controls.some((control) => !controlsBefore.some(isSameControl(control)));
    if (hasNewControls) {
      place.openParts.push({ opener, controlsBefore });
    }
  }

  /** Taps an element. Returns false if this isn't possible, for example because something covers the element. */
  private async tap({ id, name }: Control): Promise<boolean> {
    try {
      await this.page.locator(`[data-walk="${id}"]`).first().click({ timeout: 1500 });
      return true;
    } catch (error) {
      const [cover] = /<[^>]+>[^\n]* intercepts pointer events/.exec(String(error)) ?? [];
      if (cover) {
        await this.reportCover(name, cover);
      }
      return false;
    }
  }

  /** Reports an element that covers a button. A dialog may cover the page, so this is no fault. */
  private async reportCover(buttonName: string, cover: string): Promise<void> {
    const { dialog } = await this.readControls();
    if (!dialog) {
      reportProblem('covered', this.currentPath, `${buttonName}: ${cover.slice(0, 150)}`);
    }
  }

  private async readControls(): Promise<PageWithControls> {
    return this.page.evaluate(() => window.walk.readControls());
  }

  /** Waits until the page is idle. Reports what is wrong with the page, for example that it never finishes loading. */
  private async waitUntilIdle(): Promise<PageState> {
    const idlePage = await this.readIdlePage();
    if (idlePage.loadingElement) {
      const details = `${idlePage.loadingElement} ${await this.takeScreenshot()}`;
      reportProblem('GOES ON LOADING', this.currentPath, details);
    }
    if (idlePage.tooWideElement) {
      reportProblem('wider than the screen', this.currentPath, idlePage.tooWideElement);
    }
    for (const toast of idlePage.toasts) {
      reportProblem('toast', this.currentPath, toast);
    }
    for (const text of idlePage.texts) {
      reportWrongText(text, this.currentPath);
    }
    return idlePage;
  }

  private async readIdlePage(): Promise<IdlePage> {
    for (let attempt = 1; attempt <= 2; attempt++) {
      try {
        return await this.page.evaluate(() => window.walk.waitUntilIdle());
      } catch {
        // This fails while the page is being replaced by another one, so wait and try again.
        await this.page.waitForLoadState('domcontentloaded').catch(() => undefined);
      }
    }
    return this.page.evaluate(() => window.walk.waitUntilIdle());
  }

  private async takeScreenshot(): Promise<string> {
    screenshotCount++;
    const path = `.cache/pictures/walk-${process.pid}-${screenshotCount}.png`;
    await this.page.screenshot({ path }).catch(() => undefined);
    return path;
  }

  /** Closes the top dialog, and tries again if it is still open. */
  private async closeTopDialog(dialogCount: number): Promise<void> {
    for (let attempt = 1; attempt <= 5; attempt++) {
      const page = await this.readControls();
      if (page.dialogCount < dialogCount) return;

      const isFirstAttempt = attempt === 1;
      const button = isFirstAttempt ? undefined : findButtonToLeave(page.controls);
      if (button) {
        await this.tap(button);
      } else {
        await this.page.keyboard.press('Escape');
      }
      await this.waitUntilIdle();
    }
    const { dialog } = await this.readControls();
    const details = `${withoutNumbers(dialog)} ${await this.takeScreenshot()}`;
    reportProblem('CAN’T BE CLOSED', this.currentPath, details);
  }
}

/** Counts a tap. With the option "--each", also prints it. */
function countTap(path: string): void {
  tapCount++;
  if (options.each) {
    const seconds = (Date.now() - startTime) / 1000;
    console.log(`  ${seconds.toFixed(1)} ${path}`);
  }
}

/** Identifies an element, so that it is tapped only once on each page. Elements on every page are tapped once in total. */
function tapKey(place: Place, { isOnEveryPage, name, structure }: Control): string {
  const placeName = isOnEveryPage ? '' : place.name;
  return `${placeName} ${withoutNumbers(name)} ${structure}`;
}

function isStillToTap(place: Place, control: Control): boolean {
  if (FORBIDDEN_BUTTONS.test(control.name) || SKIPPED_BUTTONS?.test(control.name)) return false;
  return !tappedControls.has(tapKey(place, control));
}

/** Whether an element was already visible before the last part of the page was opened. */
function isOutsideLastPart(place: Place, control: Control): boolean {
  const lastPart = place.openParts.at(-1);
  return !!lastPart?.controlsBefore.some(isSameControl(control));
}

/** Forgets the parts of the page that a tap has closed. A tap outside a part closes it. */
function closeParts(place: Place, tappedControl: Control): void {
  while (isOutsideLastPart(place, tappedControl)) {
    place.openParts.pop();
  }
  if (CLOSING_BUTTONS.test(tappedControl.name)) {
    place.openParts.pop();
  }
}

/** Whether the last tap has closed the dialog, and everything in it was tapped. */
function isDialogFinished(place: Place, pageBefore: PageWithControls, pageAfter: PageState): boolean {
  const isDialogClosed = place.openers.length > 0 && pageAfter.dialogCount < pageBefore.dialogCount;
  const hasMoreToTap = pageBefore.controls.some(
    (control) => isStillToTap(place, control) && !CLOSING_BUTTONS.test(control.name),
  );
  return isDialogClosed && !place.openParts.length && !hasMoreToTap;
}

/** Finds a button that closes a dialog. Buttons that discard changes come first. */
function findButtonToLeave(controls: Control[]): Control | undefined {
  const discardButtons = /^(leave|discard|yes|close|don.t save|salir|descartar|sí|cerrar)/i;
  const otherButtons =
    /^(cancel|ok|done|back|keep|no\b|not now|skip|later|got it|continue|cancelar|atrás|hecho|volver)/i;
  return (
    controls.find(({ name }) => discardButtons.test(name)) ??
    controls.find(({ name }) => otherButtons.test(name))
  );
}

/** Adds a page to the list of pages to visit, if it is new. */
function noteNewPage(pathname: string, path: string): void {
  const isInApp = /^\/app\b/.test(pathname);
  const pageName = withoutNumbers(pathname);
  if (!isInApp) {
    reportProblem('leaves the app', path, pathname);
  } else if (!foundPages.has(pageName)) {
    foundPages.add(pageName);
    pagesToVisit.push({ address: pathname, path });
  }
}

function reportWrongName(place: Place, { name, structure }: Control, path: string): void {
  if (!name) {
    reportProblem('nameless', path, `${place.name} ${structure}`);
  }
  const hasTranslationKey = name.split(' ').some((word) => translationKeys.has(word));
  if (hasTranslationKey) {
    reportProblem('RAW KEY', path, name);
  }
}

function reportWrongText(text: string, path: string): void {
  if (/\b(undefined|NaN|null)\b|\[object |\{\{|Invalid Date/.test(text)) {
    reportProblem('ODD TEXT', path, text);
  }
  if (translationKeys.has(text)) {
    reportProblem('RAW KEY', path, text);
  }
  const isSpanish = lang === 'es';
  if (isSpanish && translatedTexts.has(withoutNumbers(text))) {
    reportProblem('english', path, text);
  }
}

const browserCount = Number(options.at ?? 2);
await Promise.all(
  Array.from({ length: browserCount }, async (_, index) => {
    const walker = new Walker(await chromium.launch(config.use?.launchOptions));
    // Start the other browsers later, when the first one has found some pages.
    await wait(15_000 * index);
    await walker.walk();
  }),
);
console.log([...visitedPages].sort().join('\n'));
const result = `${tapCount} taps on ${visitedPages.size} pages, ${pagesToVisit.length} left`;
console.log(`${personName}, ${width}, ${lang}: ${result}, ${reportedProblems.size} lines`);
process.exit(0);
