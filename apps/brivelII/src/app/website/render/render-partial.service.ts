import { inject, Injectable } from '@angular/core';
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

/** The latest version of a part that pages share, such as the menu. */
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
@Injectable({ providedIn: 'root' })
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
    inject(WebMenuService).menuChanges.subscribe((change) => {
      const changed = changedPartNames[change ?? '']?.map((name) => `partials/${name}.ejs`) ?? [];
      const known = changed.filter((path) => this.findActivePartial(path));
      if (known.length) {
        void this.renderPartials(known);
      }
    });
  }

  /**
   * Renders these parts again, and returns the reason for each part that failed. The previous version of such a part is
   * kept.
   */
  async renderPartials(paths: readonly string[]): Promise<Map<string, string>> {
    const failed = new Map<string, string>();
    for (const path of paths) {
      try {
        const htmlData = await this.renderPartial(path);
        const others = this.activePartials.value.filter((one) => one.path !== path);
        this.activePartials.next([...others, { path, htmlData }]);
      } catch (error) {
        console.warn(`${path} could not be drawn`, error);
        failed.set(path, error instanceof Error ? error.message : String(error));
      }
    }
    return failed;
  }

  /**
   * Returns the parts that a page includes. Parts that can't be rendered are missing. With `noPartials`, the parts that
   * are the same on all pages are missing, too.
   */
  async findAndRenderPartials(document: string, noPartials = false): Promise<ActivePartial[]> {
    const paths = includedPartials(document).filter(
      (path) => isKnownPartial(path) && !(noPartials && genericPartials.includes(path)),
    );
    const failed = await this.renderPartials(paths.filter((path) => !this.findActivePartial(path)));
    return firstValueFrom(this.churnActivePartials(paths.filter((path) => !failed.has(path))));
  }

  /** Emits these parts once all of them are rendered. */
  churnActivePartials(paths: readonly string[]): Observable<ActivePartial[]> {
    return this.activePartials.pipe(
      map((active) => paths.flatMap((path) => active.find((one) => one.path === path) ?? [])),
      filter((found) => found.length === paths.length),
    );
  }

  /** Sends a rendered page to the sites server, together with its parts and the page's additional file. */
  async findAndPublish(
    document: string,
    outputFilename: string,
    noPartials: boolean,
    extra?: PublishFile,
  ): Promise<void> {
    const partials = await this.findAndRenderPartials(document, noPartials);
    const shotPath = `images/${outputFilename.replace(/\.ejs$/, '')}-preView-${Date.now()}.png`;
    const content = document.replace('--replace--image--path--', () => shotPath);
    await this.sitesServer.sendData([
      ...partials.map(toPublishFile),
      ...(extra ? [extra] : []),
      { outputFilename, content, shotPath, isPublic: false },
    ]);
  }

  /**
   * Renders parts and sends them to the sites server. If one can't be rendered, its published version stays, and this
   * throws after sending the others. The latest articles are sent with all lists of news.
   */
  async renderPublishPartials(paths: readonly string[]): Promise<void> {
    const failed = await this.renderPartials(paths);
    const drawn = paths.filter((path) => !failed.has(path));
    const partials = await firstValueFrom(this.churnActivePartials(drawn));
    const isNews = drawn.some((path) => path.includes('latestNews'));
    const lists = isNews ? await this.drawing.getService(WebDataService).renderAllNewsData() : [];
    const files = [...partials.map(toPublishFile), ...lists];
    if (files.length) {
      await this.sitesServer.sendData(files);
    }
    const [reason] = failed.values();
    if (reason !== undefined) throw new Error(reason);
  }

  private findActivePartial(path: string): ActivePartial | undefined {
    return this.activePartials.value.find((one) => one.path === path);
  }

  private async renderPartial(path: string): Promise<string> {
    const load = findPartLoader(path);
    if (!load) throw new Error(`The site has no part ${path}`);

    const [component, siteSettings] = await Promise.all([
      load(),
      waitForData(this.settings.getViewSiteSettings()),
    ]);
    const currentClub = withoutStockImages(this.draft.applyToClub(this.clubs.getCurrentClub()));
    const inputs = { path, currentClub, siteSettings: this.draft.applyToSettings(siteSettings) };
    return this.drawing.renderComponent(component, inputs, async (_, drawn) => {
      await this.addressBook.replaceEmailsWithLinks(drawn, this.siteLanguage.messageLinkText);
      return toServerTemplate(drawn.innerHTML);
    });
  }
}

const toPublishFile = ({ path, htmlData }: ActivePartial): PublishFile => ({
  outputFilename: path,
  content: htmlData,
  isPublic: false,
});

function findPartLoader(path: string) {
  const name = path.replace(/^partials\/|\.ejs$/g, '');
  return partLoaders.find(([known]) => (typeof known === 'string' ? known === name : known.test(name)))?.[1];
}

const isKnownPartial = (path: string) => !!findPartLoader(path);

/** The paths of all parts that a template includes, without duplicates. */
export function includedPartials(template: string): string[] {
  const includes = template.matchAll(/<%-\s*include\s*\(viewPath \+ '(.*?)'\s*\)\s*%>/g);
  return [...new Set(Array.from(includes, ([, path = '']) => path))];
}
