import { inject, Injectable } from '@angular/core';
import { WebsocketService } from '@app/session/data/websocket.service';
import { merge, type Observable, share, tap } from 'rxjs';
import { RoPublishService } from './ro-publish.service';

/** Says when an article or a report that members read may have changed: who shows some looks again. */
@Injectable({ providedIn: 'root' })
export class SiteNewsService {
  private readonly readers = inject(RoPublishService);
  private readonly wss = inject(WebsocketService);

  readonly changed: Observable<unknown> = merge(this.wss.pushes('saveSitesPage'), this.wss.reconnected).pipe(
    tap(() => this.readers.forgetPages()),
    share(),
  );
}
