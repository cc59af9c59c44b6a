/*
 * Shows one featured item as a row whose text depends on the state derived from the item. The
 * item's address is matched against the list of pages, and the match feeds both the picture and
 * the note that the item is hidden. Settings, pages and the requester arrive asynchronously and
 * are read as signals, so the row appears at once and fills in as they load. Content from the
 * parent can be placed before the picture and after the text.
 */
import { Component, computed, inject, input } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { StoreImageDirective } from '@app/shared/directives/store-image.directive';
import { ionic } from '@app/shared/ionic';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { featureStateOf } from '@common/site-features';
import { isPublicPage } from '@common/site-pages';
import type { WebsiteFeature } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { switchMap } from 'rxjs';
import { FeatureAskerService } from '../data/feature-asker.service';
import { featureImageUrl } from '../data/featured';
import { withoutLeadingSlash } from '../data/site-links';
import { SiteSettingsService } from '../data/site-settings.service';
import { WebPagesService } from '../data/web-pages.service';
import { isPageWithoutRecord } from '../render/page-types';

/** A featured item in a list. It shows the picture, the title, who requested the item and when it ends. */
@Component({
  selector: 'app-reel-row',
  imports: [ionic, DateTimePipe, SafePipe, StoreImageDirective, TranslatePipe],
  template: `
    <ion-item button [detail]="false">
      <ng-content select="[slot=start]" ngProjectAs="[slot=start]" />
      <span class="picture" [appStoreImage]="pictureUrl()"></span>
      <ion-label class="clip">
        <h3 class="clip">{{ reel().title }}</h3>
        @switch (state()) {
          @case ('default') {
            <p class="clip">
              {{ 'website.reels.defaultMark' | translate }}{{ reel().subtext && ' · ' + reel().subtext }}
            </p>
          }
          @case ('live') {
            <p>
              {{
                'website.reels.until' | translate: { time: reel().expiry | dateTime: 'toFormat' : timeFormat }
              }}
            </p>
          }
          @case ('expired') {
            <p>
              {{
                'website.reels.ended' | translate: { time: reel().expiry | dateTime: 'toFormat' : timeFormat }
              }}
            </p>
          }
          @case ('denied') {
            <p>
              {{
                'website.reels.refused'
                  | translate: { time: reel().denied | dateTime: 'toFormat' : timeFormat }
              }}
            </p>
          }
        }
        @if (isHidden()) {
          <p>{{ 'website.reels.hidden' | translate }}</p>
        }
        @if (state() !== 'default') {
          @if (requester(); as contact) {
            <p class="clip">
              {{ 'website.reels.from' | translate: { name: contact.firstName + ' ' + contact.lastName } }}
              @if (contact.teams; as teams) {
                · <span [innerHTML]="teams | safe: 'html'"></span>
              }
            </p>
          }
        }
      </ion-label>
      <ng-content />
    </ion-item>
  `,
  styles: `
    :host {
      display: block;
    }
    .picture {
      flex: none;
      inline-size: 72px;
      block-size: 48px;
      margin-inline-end: var(--space-3);
      border-radius: var(--space-2);
      background: var(--line) center / cover;
    }
  `,
})
export class ReelRowComponent {
  private readonly featureRequesters = inject(FeatureAskerService);

  /**
   * The state, page, picture and requester all derive from this input, so the same row can be
   * given another item.
   */
  readonly reel = input.required<WebsiteFeature>();

  protected readonly timeFormat = 'HH:mm, d MMM yy';
  protected readonly state = computed(() => featureStateOf(this.reel()));
  /**
   * Undefined until the settings arrive; the picture is then worked out without a default header
   * image and again once they are there.
   */
  private readonly settings = toSignal(inject(SiteSettingsService).getViewSiteSettings());
  private readonly pages = toSignal(inject(WebPagesService).getViewAllPages());
  private readonly page = computed(() => {
    // Both addresses lose their leading slash before they are compared, so "/news" matches a page
    // stored as "news".
    const pageUrl = withoutLeadingSlash(this.reel().pageUrl);
    // Undefined both while the pages load and when no page matches. `isHidden` has to tell these
    // two cases apart.
    return this.pages()?.find(({ url }) => withoutLeadingSlash(url) === pageUrl);
  });
  protected readonly pictureUrl = computed(() =>
    featureImageUrl(this.reel(), this.page(), this.settings()?.defaultHeaderImage),
  );
  /** True if the home page leaves out this item, because the page that it links to is a draft or was deleted. */
  protected readonly isHidden = computed(() => {
    const page = this.page();
    // If the page has a record, that record alone decides.
    if (page) return !isPublicPage(page);

    // Without this check, each row whose page is looked up in the list would briefly be marked as
    // hidden while the pages load.
    const arePagesLoaded = !!this.pages();
    // Some addresses belong to pages that have no record by design. Their absence from the list
    // doesn't mean that they were deleted, so they aren't marked as hidden.
    return arePagesLoaded && !isPageWithoutRecord(this.reel().pageUrl);
  });
  /**
   * A separate signal, so that a new item object with the same account ID doesn't start another
   * search.
   */
  private readonly requesterId = computed(() => this.reel().userAccountId);
  /**
   * When the ID changes, `switchMap` drops the search for the previous one, so a late result can't
   * put the wrong name on the row. Undefined until the first result, and the template then leaves
   * out the line.
   */
  protected readonly requester = toSignal(
    toObservable(this.requesterId).pipe(
      switchMap((userAccountId) => this.featureRequesters.findRequester({ userAccountId })),
    ),
  );
}
