import { Directive, input } from '@angular/core';
import type { ClubRecord } from '@common/wire/session';
import type { PublishFile, SitePage, SiteSettings } from '@common/wire/website';

/** A piece of the published site: drawn once, in no window, and gone as soon as its markup is read. */
@Directive()
abstract class SiteComponent {
  /**
   * Gets what it shows, into signals or fields. The piece is drawn once when that is done. Fail when it can't be had:
   * then nothing is published, and the webmaster reads why.
   */
  gather(): Promise<void> | void {}
}

/** One page of the site. Its template is `<app-site-frame>` with the page's own sections in it. */
@Directive()
export abstract class SitePageComponent extends SiteComponent {
  /** For the pages of teams, events and competitions only its `url` is set. */
  readonly page = input.required<SitePage>();
  readonly club = input.required<ClubRecord>();
  readonly siteSettings = input.required<SiteSettings>();
  /** For the webmaster's eyes, in the app. */
  readonly preview = input(false);
  /** The page of a list, from 1. */
  readonly vPage = input(1);

  /** Classes of the body, beside "bg-body". */
  abstract readonly bodyClass: string;

  /** What stands in the browser's tab and in search results. */
  title(): string {
    return this.page().title;
  }
  description(): string {
    return this.page().description;
  }
  /** The site's own scripts that only this page needs, such as `<script src="…"></script>`, after its markup. */
  scripts(): string {
    return '';
  }
  /** A file that goes with the page, such as its list of news. */
  extraFile(): PublishFile | undefined {
    return undefined;
  }
}

/** What several pages show, in a file of its own, put in with `include('menu')`. */
@Directive()
export abstract class SitePartComponent extends SiteComponent {
  /** "partials/team/fixtures/12.ejs" */
  readonly path = input.required<string>();
  readonly currentClub = input.required<ClubRecord>();
  readonly siteSettings = input.required<SiteSettings>();
}
