/*
 * Prepares an article for the template: its blocks, picture, author and the addresses of linked
 * pages. The text comes from the parent if supplied, otherwise from the reader service, and is
 * loaded again when the page or the club changes. Blocks and author derive from whichever text is
 * in use, so they update when loading finishes.
 */
import { Component, computed, inject, input } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { mediaAddress, outsideAddress } from '@app/platform/data/addresses';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import type { ClubRecord } from '@common/wire/session';
import type { PageLayout, SitePage, SiteSettings } from '@common/wire/website';
import { IonSkeletonText } from '@ionic/angular/ion-skeleton-text';
import { TranslatePipe } from '@ngx-translate/core';
import { combineLatest, filter, from, startWith, switchMap } from 'rxjs';
import { ContentReaderService } from '../data/content-reader.service';
import { SiteBlocksComponent } from './site-blocks.component';

/** An article of the club's website as it reads within the app. */
@Component({
  selector: 'app-site-article',
  imports: [DateTimePipe, IonSkeletonText, SiteBlocksComponent, TranslatePipe],
  templateUrl: './site-article.component.html',
  styleUrl: './site-article.component.css',
})
export class SiteArticleComponent {
  private readonly book = inject(AddressBookService);
  private readonly reader = inject(ContentReaderService);

  readonly page = input.required<SitePage>();
  readonly club = input.required<ClubRecord>();
  readonly siteSettings = input<SiteSettings>({});
  /** The text, where it is known; else it is loaded. */
  readonly templateData = input<PageLayout>();

  /** Undefined while it loads, null when nobody has written it. */
  protected readonly layout = computed(() => this.templateData() ?? this.loaded());
  /**
   * `startWith` resets the value to undefined for each new page or club, so the previous article
   * doesn't remain while the next one loads. A missing result becomes null to differ from that
   * loading state. The filter keeps the reader from being called when the parent has supplied the
   * text.
   */
  private readonly loaded = toSignal(
    combineLatest([toObservable(this.page), toObservable(this.club)]).pipe(
      filter(() => !this.templateData()),
      switchMap(([page, club]) =>
        from(this.reader.getLayout(page, club).then((layout) => layout ?? null)).pipe(startWith(undefined)),
      ),
    ),
  );
  /**
   * Only the first part of the page is shown. The list is empty while the text loads and when
   * there is none.
   */
  protected readonly blocks = computed(() => this.layout()?.subPages[0]?.blocks ?? []);
  protected readonly picture = computed(() => {
    // The page's own picture comes first, then the site's default, then the club's. An empty
    // string counts as missing and moves on to the next.
    const address =
      this.page().bannerImageUrl || this.siteSettings().defaultHeaderImage || this.club().bannerImage;
    return address && mediaAddress(address);
  });
  protected readonly author = computed(() => {
    // The author of the text takes precedence over the author of the page.
    const id = this.layout()?.authorId || this.page().authorId;
    const author = id ? this.book.getContactSync(id) : undefined;
    return author ? `${author.firstName} ${author.lastName}` : '';
  });

  /** Pages of the club's own site lie at its address, when it has one. */
  protected readonly addressOf = (page: string) => {
    const domain = this.club().websiteDomain?.replace(/^(https?:\/\/)?/, 'https://');
    return domain && outsideAddress(`${domain}/${page.replace(/^\//, '')}`);
  };
}
