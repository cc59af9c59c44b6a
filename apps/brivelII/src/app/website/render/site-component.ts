import { Directive, input } from '@angular/core';
import type { ClubRecord } from '@common/wire/session';
import type { PublishFile, SitePage, SiteSettings } from '@common/wire/website';

/**
 * The base class for everything on the published website. The app renders a component once in the background, reads its
 * HTML and destroys it.
 */
@Directive()
abstract class SiteComponent {
  /**
   * Loads the data before the component is rendered. If this throws, nothing is published and the webmaster sees the
   * reason.
   */
  loadData(): Promise<void> | void {}
}

/** The base class for pages. The template has to be `<app-site-frame>` with the page's sections inside. */
@Directive()
export abstract class SitePageComponent extends SiteComponent {
  /** The page's record. For pages of teams, events and competitions, it only contains the `url`. */
  readonly page = input.required<SitePage>();
  readonly club = input.required<ClubRecord>();
  readonly siteSettings = input.required<SiteSettings>();
  /** True in the webmaster's preview. */
  readonly preview = input(false);
  /** The page number of a long list, starting with 1. */
  readonly vPage = input(1);

  /** CSS classes for the body element, in addition to "bg-body". */
  abstract readonly bodyClass: string;

  /** The title for the browser tab and search engines. */
  title(): string {
    return this.page().title;
  }
  description(): string {
    return this.page().description;
  }
  /** HTML with scripts that only this page needs, such as `<script src="…"></script>`. It is added at the end. */
  scripts(): string {
    return '';
  }
  /** An additional file for the page, such as its list of news. */
  extraFile(): PublishFile | undefined {
    return undefined;
  }
}

/**
 * The base class for parts that several pages share, such as the menu. Each part has its own file, which pages include
 * with `include('menu')`.
 */
@Directive()
export abstract class SitePartComponent extends SiteComponent {
  /** For example "partials/team/fixtures/12.ejs" */
  readonly path = input.required<string>();
  readonly currentClub = input.required<ClubRecord>();
  readonly siteSettings = input.required<SiteSettings>();
}
