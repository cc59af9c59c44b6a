import { Service } from '@angular/core';
import { filter, fromEvent, map, type Observable } from 'rxjs';
import { parseRelaxedJson } from './relaxed-json';

/** Receives messages from other websites that contain the app in a frame, or that the app shows in one. */
@Service()
export class WindowMessagesService {
  /**
   * Emits the objects that the window `source()` sends while it shows a page of this origin. If the origin is empty, it
   * emits nothing.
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

  /** Like `objectsFrom()`, but emits the messages as unparsed text. */
  textsFrom(origin: string, source: () => Window | null | undefined): Observable<string> {
    const isExpected = (event: MessageEvent<unknown>) => {
      const hasOrigin = !!origin && event.origin === origin;
      return hasOrigin && !!event.source && event.source === source();
    };
    return fromEvent<MessageEvent<unknown>>(window, 'message').pipe(
      filter(isExpected),
      map(({ data }) => data),
      filter((data) => typeof data === 'string'),
    );
  }
}
