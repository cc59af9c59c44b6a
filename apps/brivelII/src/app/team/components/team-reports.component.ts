/*
 * Lays out the given articles in a grid of two columns by their position alone, and opens the
 * reader at the one that was tapped. Nothing is sorted here, so the parent has to pass the newest
 * article first. With five reports, the first fills the width, the next two stand side by side,
 * and the last two become rows with a small image.
 */
import { Component, inject, input } from '@angular/core';
import { toSafeImageUrl } from '@app/platform/data/urls';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ContentReaderService } from '@app/website/data/content-reader.service';
import type { ClubRecord } from '@common/wire/session';
import type { SitePage } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';

/** The news of a team. The newest article is large, and old ones are shown as rows. */
@Component({
  selector: 'app-team-reports',
  imports: [DateTimePipe, TranslatePipe],
  template: `
    <h2 class="head">{{ 'teamPage.thisSeason' | translate }}</h2>
    @for (report of reports(); track report.uuid) {
      <button
        type="button"
        class="card story"
        [class.large]="$index === 0"
        [class.row]="$index > 2"
        (click)="readReport($index)"
      >
        @if (report.bannerImageUrl; as source) {
          <img [src]="safeImageUrl(source)" alt="" />
        }
        <span class="text">
          <span class="soft">{{ report.data.createdTimestamp | dateTime: 'toFormat' : 'dd MMMM yyyy' }}</span>
          <strong>{{ report.title }}</strong>
        </span>
      </button>
    }
  `,
  styles: `
    :host {
      display: grid;
      grid-template-columns: repeat(2, minmax(0, 1fr));
      gap: var(--space-3);
    }
    .head,
    .large,
    .row {
      grid-column: 1 / -1;
    }
    .story {
      padding: 0;
      overflow: hidden;
      text-align: start;
    }
    img {
      display: block;
      inline-size: 100%;
      aspect-ratio: 16 / 9;
      object-fit: cover;
    }
    .text {
      display: grid;
      gap: var(--space-1);
      padding: var(--space-3);
    }
    strong {
      font: var(--text-name);
      overflow-wrap: anywhere;
    }
    .large strong {
      font: var(--kit-page);
    }
    .row {
      display: flex;
      align-items: center;
    }
    .row img {
      inline-size: 88px;
      block-size: 88px;
    }
  `,
})
export class TeamReportsComponent {
  private readonly reader = inject(ContentReaderService);

  readonly reports = input.required<SitePage[]>();
  readonly currentClub = input.required<ClubRecord>();

  /**
   * Templates reach only members of the class, so the imported function needs this field.
   */
  protected readonly safeImageUrl = toSafeImageUrl;

  /** Opens an article in the reader, in which the person can swipe to the other articles. */
  protected async readReport(index: number): Promise<void> {
    // Passes on every report in the same order, because `index` is the position in the template's
    // loop over the same list. Filtering or sorting here would open the wrong article. `as const`
    // keeps the content type a literal instead of widening it to `string`.
    const articles = this.reports().map((content) => ({ content, contentType: 'News article' as const }));
    await this.reader.openReader(articles, index, this.currentClub());
  }
}
