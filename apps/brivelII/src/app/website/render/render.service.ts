import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubService } from '@app/session/data/club.service';
import { withoutStockImages } from '@common/branding';
import type { ClubRecord } from '@common/wire/session';
import type { SitePage, SiteSettings } from '@common/wire/website';
import { BehaviorSubject } from 'rxjs';
import { SiteDraftService } from '../data/site-draft.service';
import { withoutLeadingSlash } from '../data/site-links';
import { SiteSettingsService } from '../data/site-settings.service';
import { WebMenuService } from '../data/web-menu.service';
import { createBlankPage } from '../data/web-pages';
import { WebPagesService } from '../data/web-pages.service';
import { waitForData } from './loaded';
import { pageLoadersByAddress, pageLoadersByTemplate } from './page-types';
import { RecaptchaKeyService } from './recaptcha-key.service';
import { RenderPartialService } from './render-partial.service';
import type { SitePageComponent } from './site-component';
import { SiteDrawingService } from './site-drawing.service';
import { SiteLanguageService } from './site-language.service';
import { analyticsScript, bodyEnd, documentStart, headEnd, recaptchaScript } from './site-shell';
import { toServerTemplate } from './template-tags';

/** "PREVIEW" shows a page to the webmaster, and "RENDER" publishes it. */
export type RenderMode = 'PREVIEW' | 'RENDER';

/** A rendered page, which is a template for the sites server. */
export interface RenderTarget {
  /** The page's address, as in its record. */
  path: string;
  htmlData: string;
  /** The page number of a long list. */
  pageOffset?: number;
}

/** Renders the pages of a club's website as templates for the sites server. */
@Injectable({ providedIn: 'root' })
export class RenderService {
  private readonly addressBook = inject(AddressBookService);
  private readonly clubs = inject(ClubService);
  private readonly draft = inject(SiteDraftService);
  private readonly drawing = inject(SiteDrawingService);
  private readonly recaptchaService = inject(RecaptchaKeyService);
  private readonly siteLanguage = inject(SiteLanguageService);
  private readonly menu = inject(WebMenuService);
  private readonly pages = inject(WebPagesService);
  private readonly renderPartialService = inject(RenderPartialService);
  private readonly settings = inject(SiteSettingsService);

  /** True if the parts that all pages share aren't published again with each page. */
  noPartials = false;
  /** The page in the webmaster's preview. */
  readonly currentRenderTarget = new BehaviorSubject<RenderTarget | undefined>(undefined);

  private latestRequestId = 0;

  /**
   * Renders the page at an address, and publishes it with the mode "RENDER". With "PREVIEW", it only returns the page
   * and emits it as the `currentRenderTarget`. An empty address clears this target.
   */
  async render(path: string, mode: RenderMode, pageOffset?: number): Promise<RenderTarget | undefined> {
    const turn = ++this.latestRequestId;
    if (!path) {
      this.currentRenderTarget.next(undefined);
      return undefined;
    }

    const preview = mode === 'PREVIEW';
    const club = withoutStockImages(this.draft.applyToClub(this.clubs.getCurrentClub()));
    const [settings, entries, { page, component }] = await Promise.all([
      waitForData(this.settings.getViewSiteSettings()),
      waitForData(this.menu.getViewMenu()),
      this.findPage(path),
    ]);
    const siteSettings = this.draft.applyToSettings(settings);
    const menu = this.draft.applyToMenu(entries);
    const inputs = { page, club, siteSettings, preview, vPage: pageOffset ?? 1 };
    const isHorizontal = !!menu.settings?.horizontal;
    const { document, extra } = await this.drawing.renderComponent(
      component,
      inputs,
      async (piece, drawn) => {
        // Replace members' email addresses with links to the message form.
        await this.addressBook.replaceEmailsWithLinks(drawn, this.siteLanguage.messageLinkText);
        const head = await this.addressBook.removeMemberEmails([piece.title(), piece.description()]);
        const own = piece.scripts();
        // Links in a text can also open the message form, which needs the reCAPTCHA key.
        const needsKey = !!drawn.querySelector('a[targetid]') && !own.includes('data-key');
        const scripts = needsKey
          ? recaptchaScript(await this.recaptchaService.getKey(club, preview)) + own
          : own;
        const markup = drawn.innerHTML + scripts;
        const document = this.buildDocument(piece, head, markup, club, siteSettings, isHorizontal);
        return { document, extra: piece.extraFile() };
      },
    );
    if (!preview) {
      const name = page.url === '/' ? 'index' : withoutLeadingSlash(page.url);
      if (name === 'index' && page.url !== '/') throw new Error('website.reason.index');
      await this.renderPartialService.findAndPublish(document, `${name}.ejs`, this.noPartials, extra);
      return undefined;
    }

    const offset = pageOffset === undefined ? {} : { pageOffset };
    const target = { path: page.url, htmlData: document, ...offset };
    if (turn === this.latestRequestId) {
      this.currentRenderTarget.next(target);
    }
    return target;
  }

  /** The title of a page for the browser tab. */
  titleBuilder(title: string): string {
    return this.menu.pageTitle(title);
  }

  /**
   * Finds the record of a page and the component that renders it. For pages without a record, such as a team's, it
   * creates an empty one.
   */
  private async findPage(path: string) {
    const asked = withoutLeadingSlash(path);
    const all = await waitForData(this.pages.getViewAllPages(), 'The list of pages');
    const known = all.find(({ url }) => withoutLeadingSlash(url) === asked);
    const load = known
      ? pageLoadersByTemplate[known.template]
      : pageLoadersByAddress.find(([address]) => address.test(asked))?.[1];
    if (!load) throw new Error(known ? 'website.reason.noLook' : 'website.reason.noPage');

    const page: SitePage = known ?? { ...createBlankPage(), url: asked };
    return { page, component: await load() };
  }

  private buildDocument(
    piece: SitePageComponent,
    [title = '', description = '']: string[],
    markup: string,
    club: ClubRecord,
    settings: SiteSettings,
    isHorizontal: boolean,
  ): string {
    const { url, previewImage, bannerImageUrl } = piece.page();
    const shared = previewImage && bannerImageUrl !== 'null' ? bannerImageUrl : '';
    const path = url === '/' ? '' : encodeURI(withoutLeadingSlash(url));
    return toServerTemplate(
      [
        documentStart(club, settings, isHorizontal ? 'horizontal' : 'vertical', this.siteLanguage.current()),
        analyticsScript(settings),
        this.menu.titleTags(this.titleBuilder(title), description),
        headEnd(club, settings, shared).replace('!path', () => path),
        `<body  class="bg-body ${piece.bodyClass}">`,
        markup,
        bodyEnd,
      ].join(''),
    );
  }
}
