/*
 * Loads the report page that belongs to the event in `EventViewService` and offers it to people
 * who were invited or who look after the club or its website. The path to the page is derived from
 * the event's fixture id. A change of event or club loads it again, as do a visit to the report
 * editor and a change to the site's articles. The template gets the page through `linkedArticle`,
 * which combines the result of loading with the right to read, and the author is looked up from
 * there.
 */
import { Component, computed, inject, resource } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { EventReportService } from '@app/events/data/event-report.service';
import { EventViewService } from '@app/events/data/event-view.service';
import { toSafeImageUrl } from '@app/platform/data/urls';
import { RightsService } from '@app/session/data/rights.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { fullName } from '@common/members';
import { eventReportPath } from '@common/site-pages';
import type { SitePage } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { ContentReaderService } from '../data/content-reader.service';
import { RoPublishService } from '../data/ro-publish.service';
import { SiteNewsService } from '../data/site-news.service';

/** The report about the event on the club's website, for people who may read it there. */
@Component({
  selector: 'app-event-report',
  imports: [ionic, SafePipe, TranslatePipe],
  templateUrl: './event-report.component.html',
  styleUrl: './event-report.component.css',
})
export class EventReportComponent {
  protected readonly view = inject(EventViewService);
  private readonly rights = inject(RightsService).rights;
  private readonly addressBook = inject(AddressBookService);
  private readonly sitePages = inject(RoPublishService);
  private readonly reader = inject(ContentReaderService);
  private readonly reports = inject(EventReportService);

  private readonly eventFixtureId = computed(() => this.view.event()?.eventFixtureId);
  /**
   * `visits` isn't used by the loader. It is among the parameters so that a new count makes the
   * resource load again, which picks up what was written in the editor.
   */
  private readonly reportPage = resource({
    params: shallowEqualComputed(() => ({
      id: this.eventFixtureId(),
      club: this.view.currentClub(),
      visits: this.reports.editorVisits(),
    })),
    // Without a fixture id there is no path to ask for, so the result is undefined and no page is
    // requested.
    loader: async ({ params: { id, club } }) =>
      id ? this.sitePages.loadPage(eventReportPath(id), club) : undefined,
  });
  protected readonly linkedArticle = computed(() => {
    // `hasValue()` comes first because reading the value of a failed resource can throw. A load
    // can also end with the value 'error', which the next line sorts out.
    const page = this.reportPage.hasValue() ? this.reportPage.value() : undefined;
    const isLoaded = !!page && page !== 'error';
    return isLoaded && this.canReadReport() ? page : undefined;
  });
  /**
   * Undefined while there is no readable report, if the report names no author, or if the address
   * book doesn't have the contact at hand.
   */
  protected readonly author = computed(() => {
    const authorId = this.linkedArticle()?.data.authorId;
    const contact = authorId ? this.addressBook.getContactSync(authorId) : undefined;
    return contact && fullName(contact);
  });

  /**
   * One of three conditions is enough: an entry among the event's users, the right of a club
   * admin, or the webmaster mark in the person's own address. This only decides what is shown; the
   * page is loaded regardless.
   */
  private readonly canReadReport = computed(() => {
    const user = this.view.currentUser();
    const invitedUsers = this.view.event()?.eventUsersData?.data ?? [];
    const isInvited = invitedUsers.some(({ userAccountId }) => userAccountId === user.userAccountId);
    return isInvited || this.rights().clubAdmin || !!user.address?.isWebmaster;
  });

  constructor() {
    // `takeUntilDestroyed()` without an argument needs an injection context, so the subscription
    // has to be made in the constructor.
    inject(SiteNewsService)
      .articleChanges.pipe(takeUntilDestroyed())
      .subscribe(() => this.reportPage.reload());
  }

  protected bannerUrl({ bannerImageUrl }: SitePage): string {
    return bannerImageUrl && toSafeImageUrl(bannerImageUrl);
  }

  /**
   * The reader takes a list and a start position, so the single report is passed as a list of one,
   * opened at index 0.
   */
  protected async readReport(content: SitePage): Promise<void> {
    const article = { content, contentType: 'News article' } as const;
    await this.reader.openReader([article], 0, this.view.currentClub());
  }
}
