import { inject, Injector, Service } from '@angular/core';
import { withTimeout } from '@common/wait';
import type { LinkData } from '@common/wire/newsfeed';
import { convertLinkPreview, findFirstLink } from './link-data';

/** If a linked page doesn't answer within this time, the post contains only its address. */
const LINK_DATA_TIMEOUT_MS = 4000;

/** Loads the titles and pictures of linked pages. */
@Service()
export class LinkDataService {
  private readonly injector = inject(Injector);

  /** Loads the title and picture of the first page that a text links to. Gives up after a few seconds. */
  async fetchLinkData(text: string): Promise<LinkData | undefined> {
    const url = findFirstLink(text);
    if (!url) return undefined;

    const { ChatUtilsService } = await import('@app/chats/data/chat-utils.service');
    const request = this.injector.get(ChatUtilsService).getUrlScrape(url, true);
    const linkPreview = await withTimeout(request, LINK_DATA_TIMEOUT_MS);
    return linkPreview ? convertLinkPreview(linkPreview) : undefined;
  }
}
