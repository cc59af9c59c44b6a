import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubService } from '@app/session/data/club.service';
import { withoutStockImages } from '@common/branding';
import type { PublishFile } from '@common/wire/website';
import { BehaviorSubject, filter, firstValueFrom, map, type Observable } from 'rxjs';
import { SiteDraftService } from '../data/site-draft.service';
import { SiteFilesService } from '../data/site-files.service';
import { SiteSettingsService } from '../data/site-settings.service';
import { WebDataService } from '../data/web-data.service';
import { WebMenuService } from '../data/web-menu.service';
import { waitForData } from './loaded';
import { partLoaders } from './page-types';
import { SiteDrawingService } from './site-drawing.service';
import { SiteLanguageService } from './site-language.service';
import { toServerTemplate } from './template-tags';

/** The latest version of a shared part, such as the menu. */
export interface ActivePartial {
  /** For example "partials/menu.ejs" */
  path: string;
  htmlData: string;
}

/** The parts that are the same on all pages. They are published separately. */
export const genericPartials = [
  'header',
  'home-header',
  'menu',
  'sponsors',
  'footer',
  'contact-form-pop',
].map((name) => `partials/${name}.ejs`);

/** The parts to render again after a change, by what was changed. */
const changedPartNames: Record<string, string[]> = {
  header: ['home-header', 'header', 'menu'],
  footer: ['footer'],
  menu: ['menu'],
  settings: ['menu', 'footer'],
  sponsors: ['sponsors', 'headlineSponsors'],
  reels: ['promoFeed'],
  'News article': ['latestNews', 'latestHomeNews'],
};

/** Renders the parts that several pages share, and publishes pages together with their parts. */
@Service()
export class RenderPartialService {
  private readonly addressBook = inject(AddressBookService);
  private readonly clubs = inject(ClubService);
  private readonly draft = inject(SiteDraftService);
  private readonly drawing = inject(SiteDrawingService);
  private readonly sitesServer = inject(SiteFilesService);
  private readonly siteLanguage = inject(SiteLanguageService);
  private readonly settings = inject(SiteSettingsService);

  readonly activePartials = new BehaviorSubject<ActivePartial[]>([]);

  constructor() {
    this.clubs.currentClubChanges.subscribe(() => this.activePartials.next([]));
    inject(WebMenuService).menuChanges.subscribe((change) => this.renderPartialsAfterChange(change ?? ''));
  }

  /** Updates the shared parts that are affected by a change. Parts that were never rendered are left out. */
  private renderPartialsAfterChange(change: string): void {
    const partNames = changedPartNames[change] ?? [];
    const paths = partNames.map((name) => `partials/${name}.ejs`);
    const renderedPaths = paths.filter((path) => this.findActivePartial(path));
    if (renderedPaths.length) {
      void this.renderPartials(renderedPaths);
    }
  }

  /**
   * Renders these parts again, and returns the reason for each part that failed. The previous version of such a part is
   * kept.
   */
  async renderPartials(paths: readonly string[]): Promise<Map<string, string>> {
    const failureReasons = new Map<string, string>();
    for (const path of paths) {
      try {
        const htmlData = await this.renderPartial(path);
        const otherPartials = this.activePartials.value.filter((partial) => partial.path !== path);
        this.activePartials.next([...otherPartials, { path, htmlData }]);
      } catch (error) {
        console.warn(`${path} could not be drawn`, error);
        failureReasons.set(path, error instanceof Error ? error.message : String(error));
      }
    }
    return failureReasons;
  }

  /**
   * Returns the parts that a page includes, except for those that can't be rendered. If `noPartials` is true, the parts
   * that are the same on all pages are left out, too.
   */
  async findAndRenderPartials(document: string, noPartials = false): Promise<ActivePartial[]> {
    const isNeeded = (path: string) =>
      isKnownPartial(path) && !(noPartials && genericPartials.includes(path));
    const paths = includedPartials(document).filter(isNeeded);
    const missingPaths = paths.filter((path) => !this.findActivePartial(path));
    const failureReasons = await this.renderPartials(missingPaths);
    const renderedPaths = paths.filter((path) => !failureReasons.has(path));
    return firstValueFrom(this.churnActivePartials(renderedPaths));
  }

  /** Emits these parts once all of them are rendered. */
  churnActivePartials(paths: readonly string[]): Observable<ActivePartial[]> {
    return this.activePartials.pipe(
      map((active) => paths.flatMap((path) => active.find((partial) => partial.path === path) ?? [])),
      filter((partials) => partials.length === paths.length),
    );
  }

  /** Sends a rendered page to the sites server, together with its parts and the page's additional file. */
  async findAndPublish(
    document: string,
    outputFilename: string,
    noPartials: boolean,
    extraFile?: PublishFile,
  ): Promise<void> {
    const partials = await this.findAndRenderPartials(document, noPartials);
    const screenshotPath = `images/${outputFilename.replace(/\.ejs$/, '')}-preView-${Date.now()}.png`;
    const content = document.replace('--replace--image--path--', () => screenshotPath);
    const files = partials.map(toPublishFile);
    if (extraFile) {
      files.push(extraFile);
    }
    files.push({ outputFilename, content, shotPath: screenshotPath, isPublic: false });
    await this.sitesServer.sendData(files);
  }

  /**
   * Renders parts and sends them to the sites server. If a part can't be rendered, its published version stays online,
   * and an error is thrown after all other parts were sent. If the latest articles are among the parts, all lists of
   * news are sent, too.
   */
  async renderPublishPartials(paths: readonly string[]): Promise<void> {
    const failureReasons = await this.renderPartials(paths);
    const renderedPaths = paths.filter((path) => !failureReasons.has(path));
    const partials = await firstValueFrom(this.churnActivePartials(renderedPaths));
    const hasLatestNews = renderedPaths.some((path) => path.includes('latestNews'));
    const newsLists = hasLatestNews ? await this.drawing.getService(WebDataService).renderAllNewsData() : [];
    const files = [...partials.map(toPublishFile), ...newsLists];
    if (files.length) {
      await this.sitesServer.sendData(files);
    }

    const [firstReason] = failureReasons.values();
    if (firstReason !== undefined) throw new Error(firstReason);
  }

  private findActivePartial(path: string): ActivePartial | undefined {
    return this.activePartials.value.find((partial) => partial.path === path);
  }

  private async renderPartial(path: string): Promise<string> {
    const loadComponent = findPartLoader(path);
    if (!loadComponent) throw new Error(`The site has no part ${path}`);

    const [component, savedSettings] = await Promise.all([
      loadComponent(),
      waitForData(this.settings.getViewSiteSettings()),
    ]);
    const currentClub = withoutStockImages(this.draft.applyToClub(this.clubs.getCurrentClub()));
    const siteSettings = this.draft.applyToSettings(savedSettings);
    const inputs = { path, currentClub, siteSettings };
    return this.drawing.renderComponent(component, inputs, async (_, element) => {
      await this.addressBook.replaceEmailsWithLinks(element, this.siteLanguage.messageLinkText);
      return toServerTemplate(element.innerHTML);
    });
  }
}

const toPublishFile = ({ path, htmlData }: ActivePartial): PublishFile => ({
  outputFilename: path,
  content: htmlData,
  isPublic: false,
});

function findPartLoader(path: string) {
  const partName = path.replace(/^partials\/|\.ejs$/g, '');
  const matchesName = (nameOrPattern: string | RegExp) =>
    typeof nameOrPattern === 'string' ? nameOrPattern === partName : nameOrPattern.test(partName);
  const entry = partLoaders.find(([nameOrPattern]) => matchesName(nameOrPattern));
  return entry?.[1];
}

const isKnownPartial = (path: string) => !!findPartLoader(path);

/** The paths of all parts that a template includes, without duplicates. */
export function includedPartials(template: string): string[] {
  const includeTags = template.matchAll(/<%-\s*include\s*\(viewPath \+ '(.*?)'\s*\)\s*%>/g);
  const paths = Array.from(includeTags, ([, path = '']) => path);
  return [...new Set(paths)];
}
