import { inject, Injectable } from '@angular/core';
import { WebsocketService } from '@app/session/data/websocket.service';
import { merge, type Observable, share, tap } from 'rxjs';
import { RoPublishService } from './ro-publish.service';

/** Emits when an article or report may have changed, so that lists can load again. */
@Injectable({ providedIn: 'root' })
export class SiteNewsService {
  private readonly readers = inject(RoPublishService);
  private readonly wss = inject(WebsocketService);

  readonly changed: Observable<unknown> = merge(this.wss.pushes('saveSitesPage'), this.wss.reconnected).pipe(
    tap(() => this.readers.forgetPages()),
    share(),
  );
}
