import { Injectable } from '@angular/core';
import { filter, fromEvent, map, type Observable } from 'rxjs';
import { parseRelaxedJson } from './relaxed-json';

/** Receives messages from other websites that contain the app in a frame, or that the app shows in one. */
@Injectable({ providedIn: 'root' })
export class WindowMessagesService {
  /**
   * Emits the objects that a window sends while it shows a page of the given origin. Without an origin, it emits
   * nothing.
   */
  objectsFrom<Message extends object>(
    origin: string,
    source: () => Window | null | undefined,
  ): Observable<Message> {
    return this.textsFrom(origin, source).pipe(
      map(parseRelaxedJson),
      filter((message): message is Message => !!message && typeof message === 'object'),
    );
  }

  /** Like `from()`, but emits the messages as unparsed text. */
  textsFrom(origin: string, source: () => Window | null | undefined): Observable<string> {
    return fromEvent<MessageEvent<unknown>>(window, 'message').pipe(
      filter((event) => !!origin && event.origin === origin && !!event.source && event.source === source()),
      map(({ data }) => data),
      filter((data) => typeof data === 'string'),
    );
  }
}
