/*
 * Offers visitors a way on from a missing address, with a picture and up to two links. `loadData`
 * stores the public pages, and the links are computed from them, so the list of links is empty
 * until then. The picture and the title come from the page itself and don't depend on that list.
 */
import { Component, computed, inject, signal } from '@angular/core';
import { toResizedImageUrl } from '@app/platform/data/urls';
import { isPublicPage } from '@common/site-pages';
import type { SitePage } from '@common/wire/website';
import { siteContacts } from '../../data/email-lists';
import { WebPagesService } from '../../data/web-pages.service';
import { waitForData } from '../loaded';
import { pageAddress } from '../site-address';
import { headerPictureUrl } from '../site-banner.component';
import { SitePageComponent } from '../site-component';
import { SiteFrameComponent } from '../site-frame.component';
import { SiteLanguageService } from '../site-language.service';
import { SiteNotFoundComponent } from '../site-not-found.component';

/** The page that visitors see if an address doesn't exist. */
@Component({
  selector: 'app-club404',
  imports: [SiteFrameComponent, SiteNotFoundComponent],
  template: `
    <app-site-frame>
      <app-site-not-found [links]="links()" [picture]="picture()" />
    </app-site-frame>
  `,
})
export class Club404Component extends SitePageComponent {
  readonly bodyClass = 'not-found-page';
  private readonly siteLanguage = inject(SiteLanguageService);
  private readonly webPages = inject(WebPagesService);

  private readonly pages = signal<readonly SitePage[]>([]);
  /** Links to the club's calendar and contact page. */
  protected readonly links = computed(() => {
    const links: { text: string; href: string }[] = [];
    const calendarPage = this.findPage('Calendar');
    if (calendarPage) {
      // The calendar link uses the page's own name, while the contact link below uses a translated
      // text.
      links.push({ text: calendarPage.pageName, href: pageAddress(calendarPage.url) });
    }
    const contactPage = this.findPage('Contact');
    // The contact page is only offered if it has something to give: a phone number of its own or
    // at least one contact of the club.
    const canContactClub = !!contactPage?.data.phoneNumber || siteContacts(this.club()).length > 0;
    if (contactPage && canContactClub) {
      links.push({ text: this.siteLanguage.translate('Ask us'), href: pageAddress(contactPage.url) });
    }
    return links;
  });
  protected readonly picture = computed(() => {
    const source = headerPictureUrl(this.page(), this.siteSettings(), this.club());
    // Without a picture, the missing source is passed on as it is and not resized.
    return source && toResizedImageUrl(source, 720);
  });

  override async loadData(): Promise<void> {
    const pages = await waitForData(this.webPages.getViewAllPages(), 'The list of pages');
    // Pages that aren't public are removed here, so neither link can lead to one.
    this.pages.set(pages.filter(isPublicPage));
  }

  private findPage(template: string): SitePage | undefined {
    // Searches by template, not by address or name, so it still works after a page is renamed. If
    // several pages have the template, the first one counts.
    return this.pages().find((page) => page.template === template);
  }

  override title(): string {
    return this.siteLanguage.translateIfKnown(this.page().title);
  }
}
