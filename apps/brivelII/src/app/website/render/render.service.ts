import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubService } from '@app/session/data/club.service';
import { withoutStockImages } from '@common/branding';
import type { ClubRecord } from '@common/wire/session';
import type { PublishFile, SitePage, SiteSettings } from '@common/wire/website';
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

/**
 * A finished page. It is a template, because the sites server inserts the shared parts, such as the menu, for each
 * visitor.
 */
export interface RenderTarget {
  /** The page's address, as in its record. */
  path: string;
  htmlData: string;
  /** The number of the page within a long list, such as the news. */
  pageOffset?: number;
}

interface RenderedDocument {
  url: string;
  htmlData: string;
  /** An additional file for the page, such as its list of news. */
  extraFile: PublishFile | undefined;
}

/** Renders the pages of a club's website as templates for the sites server. */
@Service()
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

  /** If true, pages are published without the parts that all of them share, such as the menu. */
  noPartials = false;
  /** The page in the webmaster's preview. */
  readonly currentRenderTarget = new BehaviorSubject<RenderTarget | undefined>(undefined);

  private latestRequestId = 0;

  /**
   * Renders the page at an address, and publishes it with the mode "RENDER". With "PREVIEW", it only returns the page
   * and emits it as the `currentRenderTarget`. An empty address clears this target.
   */
  async render(path: string, mode: RenderMode, pageOffset?: number): Promise<RenderTarget | undefined> {
    const requestId = ++this.latestRequestId;
    if (!path) {
      this.currentRenderTarget.next(undefined);
      return undefined;
    }

    const isPreview = mode === 'PREVIEW';
    const { url, htmlData, extraFile } = await this.renderDocument(path, isPreview, pageOffset);
    if (!isPreview) {
      await this.publish(url, htmlData, extraFile);
      return undefined;
    }

    const target: RenderTarget = { path: url, htmlData };
    if (pageOffset !== undefined) {
      target.pageOffset = pageOffset;
    }
    if (requestId === this.latestRequestId) {
      this.currentRenderTarget.next(target);
    }
    return target;
  }

  private async renderDocument(path: string, isPreview: boolean, pageOffset = 1): Promise<RenderedDocument> {
    const club = withoutStockImages(this.draft.applyToClub(this.clubs.getCurrentClub()));
    const [savedSettings, savedMenu, { page, component }] = await Promise.all([
      waitForData(this.settings.getViewSiteSettings()),
      waitForData(this.menu.getViewMenu()),
      this.findPage(path),
    ]);
    const siteSettings = this.draft.applyToSettings(savedSettings);
    const menu = this.draft.applyToMenu(savedMenu);
    const menuOrientation = menu.settings?.horizontal ? 'horizontal' : 'vertical';
    const inputs = { page, club, siteSettings, preview: isPreview, vPage: pageOffset };
    return this.drawing.renderComponent(component, inputs, async (pageComponent, pageElement) => {
      // Replace members' email addresses with links to the message form.
      await this.addressBook.replaceEmailsWithLinks(pageElement, this.siteLanguage.messageLinkText);
      const [title = '', description = ''] = await this.addressBook.removeMemberEmails([
        pageComponent.title(),
        pageComponent.description(),
      ]);
      const scripts = await this.scriptsFor(pageComponent, pageElement, club, isPreview);
      const start = documentStart(club, siteSettings, menuOrientation, this.siteLanguage.current());
      const head = start + this.buildHead(page, title, description, club, siteSettings);
      const body = `<body  class="bg-body ${pageComponent.bodyClass}">${pageElement.innerHTML}${scripts}${bodyEnd}`;
      return {
        url: page.url,
        htmlData: toServerTemplate(head + body),
        extraFile: pageComponent.extraFile(),
      };
    });
  }

  /** The page's own scripts, and the one for reCAPTCHA if a link in the text opens the message form. */
  private async scriptsFor(
    pageComponent: SitePageComponent,
    pageElement: Element,
    club: ClubRecord,
    isPreview: boolean,
  ): Promise<string> {
    const scripts = pageComponent.scripts();
    const hasMessageLink = !!pageElement.querySelector('a[targetid]');
    const hasRecaptchaScript = scripts.includes('data-key');
    if (!hasMessageLink || hasRecaptchaScript) return scripts;

    const recaptchaKey = await this.recaptchaService.getKey(club, isPreview);
    return recaptchaScript(recaptchaKey) + scripts;
  }

  private async publish(url: string, htmlData: string, extraFile: PublishFile | undefined): Promise<void> {
    const isHomePage = url === '/';
    const fileName = isHomePage ? 'index' : withoutLeadingSlash(url);
    // The home page is stored as "index". Another page with this address would replace it.
    if (fileName === 'index' && !isHomePage) throw new Error('website.reason.index');
    await this.renderPartialService.findAndPublish(htmlData, `${fileName}.ejs`, this.noPartials, extraFile);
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
    const url = withoutLeadingSlash(path);
    const pages = await waitForData(this.pages.getViewAllPages(), 'The list of pages');
    const record = pages.find((page) => withoutLeadingSlash(page.url) === url);
    const loadComponent = record
      ? pageLoadersByTemplate[record.template]
      : pageLoadersByAddress.find(([address]) => address.test(url))?.[1];
    if (!loadComponent) throw new Error(record ? 'website.reason.noLook' : 'website.reason.noPage');

    const page: SitePage = record ?? { ...createBlankPage(), url };
    return { page, component: await loadComponent() };
  }

  /** The second part of the head element: the title and everything after it. */
  private buildHead(
    { url, previewImage, bannerImageUrl }: SitePage,
    title: string,
    description: string,
    club: ClubRecord,
    settings: SiteSettings,
  ): string {
    const titleTags = this.menu.titleTags(this.titleBuilder(title), description);
    const linkPictureUrl = previewImage && bannerImageUrl !== 'null' ? bannerImageUrl : '';
    const path = url === '/' ? '' : encodeURI(withoutLeadingSlash(url));
    const end = headEnd(club, settings, linkPictureUrl).replace('!path', () => path);
    return analyticsScript(settings) + titleTags + end;
  }
}
