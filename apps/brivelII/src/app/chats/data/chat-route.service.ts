import { inject, Service } from '@angular/core';
import { NavigationEnd, Router } from '@angular/router';
import { BehaviorSubject, filter } from 'rxjs';

/** Reads from the page's URL which chat is open. */
@Service()
export class ChatRouteService {
  private readonly router = inject(Router);

  /** The id of the open conversation. */
  readonly openChatIdSubject = new BehaviorSubject<number | undefined>(undefined);
  /** True if the person is looking at the chats. The complete list is then loaded at once. */
  readonly areChatsNeeded = new BehaviorSubject(false);

  constructor() {
    this.openChatChecker(this.router.url);
    this.router.events
      .pipe(filter((event) => event instanceof NavigationEnd))
      .subscribe(({ urlAfterRedirects }) => this.openChatChecker(urlAfterRedirects));
  }

  /** Reads the id of the open chat from the page's URL. */
  openChatChecker(address: string): void {
    this.areChatsNeeded.next(address.startsWith('/app/chats'));
    this.openChatIdSubject.next(findChatIdInUrl(address));
  }
}

/** Finds the id of the open chat in a URL such as "/app/chats/open/5". Returns undefined if no chat is open. */
function findChatIdInUrl(url: string): number | undefined {
  const [, textAfterParameter, pathOfChat] = /chatId=(.*)$|chats\/open(?:-md)?\/([^?]*)/.exec(url) ?? [];
  const [chatId] = (textAfterParameter ?? pathOfChat ?? '').split('/');
  return Number(chatId) || undefined;
}
