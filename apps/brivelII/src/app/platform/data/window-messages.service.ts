import { Injectable } from '@angular/core';
import { filter, fromEvent, map, type Observable } from 'rxjs';
import { parseRelaxedJson } from './relaxed-json';

/** What pages of other sites say to this one, when they frame it or lie in a frame of it. */
@Injectable({ providedIn: 'root' })
export class WindowMessagesService {
  /** Only what comes from that window while it shows a page of that origin; without an origin nothing. */
  from<Message extends object>(origin: string, source: () => Window | null | undefined): Observable<Message> {
    return this.texts(origin, source).pipe(
      map(parseRelaxedJson),
      filter((message): message is Message => !!message && typeof message === 'object'),
    );
  }

  /** The same as it was written. */
  texts(origin: string, source: () => Window | null | undefined): Observable<string> {
    return fromEvent<MessageEvent<unknown>>(window, 'message').pipe(
      filter((event) => !!origin && event.origin === origin && !!event.source && event.source === source()),
      map(({ data }) => data),
      filter((data) => typeof data === 'string'),
    );
  }
}
