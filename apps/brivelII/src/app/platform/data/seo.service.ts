import { inject, Service } from '@angular/core';
import { Meta, type MetaDefinition, Title } from '@angular/platform-browser';
import { Router } from '@angular/router';
import { Environment } from '@common/environment';

/** Sets the window's title, and the tags that search engines and shared links use. */
@Service()
export class SeoService {
  private readonly meta = inject(Meta);
  private readonly router = inject(Router);
  private readonly title = inject(Title);

  readonly siteTitle = Environment.siteTitle;
  readonly staticDir = Environment.staticDir;

  /** Sets the window's title. The parts go from the most specific to the most general, and the site's name is added. */
  setTitle(parts: string[]): this {
    this.title.setTitle(this.titleOf(parts));
    return this;
  }

  /** The window's title for these parts, such as "Events | Saltmarsh | Brivel". */
  titleOf(parts: string[]): string {
    return [...parts, this.siteTitle].join(' | ');
  }

  setDescription(content: string): this {
    return this.setArbitraryTag({ name: 'description', content });
  }

  setArbitraryTag(tag: MetaDefinition): this {
    this.meta.updateTag(tag);
    return this;
  }

  setArbitraryTags(tags: MetaDefinition[]): this {
    for (const tag of tags) {
      this.setArbitraryTag(tag);
    }
    return this;
  }

  /** Sets the tags from which other apps create a preview of a shared link. */
  makeMeta(title: string, description: string, image: string, url: string): this {
    return this.setArbitraryTags([
      { name: 'twitter:title', content: title },
      { name: 'twitter:card', content: 'summary' },
      { name: 'twitter:site', content: Environment.workingTitle },
      { name: 'twitter:creator', content: Environment.twitterName },
      { name: 'twitter:image', content: image },
      { name: 'twitter:description', content: description },
      { property: 'og:title', content: title },
      { property: 'og:type', content: 'website' },
      { property: 'og:url', content: url },
      { property: 'og:image', content: image },
      { property: 'og:image:width', content: '300' },
      { property: 'og:image:height', content: '200' },
      { property: 'og:description', content: description },
    ]);
  }

  /** Sets the title, the description and all tags for shared links. Without a complete `url`, the current page is used. */
  setAllFrom(title: string, description: string, image: string, url = this.staticDir): this {
    const isCompleteUrl = url.includes('https');
    const pageUrl = isCompleteUrl ? url : Environment.webHost + this.router.url;
    return this.setTitle([title]).setDescription(description).makeMeta(title, description, image, pageUrl);
  }

  removeCanonicalTags(): void {
    for (const link of document.querySelectorAll('link[rel=canonical]')) {
      link.remove();
    }
  }

  /** Tells search engines the main address of a page that has several. */
  createLinkForCanonicalURL(address: string): void {
    this.removeCanonicalTags();
    const [path = ''] = address.split('?');
    const isCurrentAddress = path === location.pathname && !location.search;
    if (isCurrentAddress) return;

    const link = document.createElement('link');
    link.rel = 'canonical';
    link.href = path;
    document.head.append(link);
    console.debug('adding canonicalUrl', path);
  }
}
