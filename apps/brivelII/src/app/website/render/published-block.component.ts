/*
 * Draws one content block of a page. The markup is in the separate HTML file, and this class gives
 * it the block, the people it may show, and helpers for addresses, colours and the layout of
 * pictures.
 */
import { Component, input } from '@angular/core';
import { toMediaUrl } from '@app/platform/data/urls';
import { siteMediaFile, toAnchorText } from '@app/shared/data/texts';
import { safeColour } from '@common/colours';
import type { Contact } from '@common/wire/contacts';
import type { BlockImage, ContentBlock } from '@common/wire/website';
import { cssPictureUrl, linkAddress, safeExternalUrl } from './site-address';
import { SiteFilmComponent } from './site-film.component';
import { SiteHtmlPipe } from './site-html.pipe';
import { SitePersonComponent } from './site-person.component';
import { SiteWordPipe } from './site-word.pipe';

/** A block of a published page. */
@Component({
  selector: 'app-published-block',
  imports: [SiteFilmComponent, SiteHtmlPipe, SitePersonComponent, SiteWordPipe],
  templateUrl: './published-block.component.html',
})
export class PublishedBlockComponent {
  readonly block = input.required<ContentBlock>();
  /** The members who may be shown, by their ids. */
  readonly people = input<ReadonlyMap<number, Contact>>(new Map());

  /**
   * A template can call just the members of its class, so these imported functions are exposed as
   * fields.
   */
  protected readonly link = linkAddress;
  protected readonly picture = cssPictureUrl;
  protected readonly colour = safeColour;
  protected readonly anchor = toAnchorText;

  /**
   * Up to four pictures share one row, and larger sets use rows of three: 4 gives "imageSize4", 5
   * gives "imageSize3".
   */
  protected pictureSizeClass(pictures: readonly unknown[]): string {
    const picturesPerRow = pictures.length > 4 ? 3 : pictures.length;
    return `imageSize${picturesPerRow}`;
  }

  /**
   * Widths are twelfths of a row. Two or four pictures get 6, so two fit side by side; three, or
   * five and more, get 4.
   */
  protected columnClasses(pictures: readonly unknown[]): string {
    const widthByCount: Record<number, number> = { 1: 12, 2: 6, 4: 6 };
    const columnWidth = widthByCount[pictures.length] ?? 4;
    return `col-lf-${columnWidth} col-md-${columnWidth} col-sm-12 col-12`;
  }

  /**
   * Just the first tag counts.
   */
  protected isVideo({ tags }: BlockImage): boolean {
    return tags?.[0] === 'video';
  }

  protected documentUrl(source: string): string | null {
    return safeExternalUrl(toMediaUrl(siteMediaFile(source)));
  }
}
