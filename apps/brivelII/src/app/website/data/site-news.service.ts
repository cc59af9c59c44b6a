import { inject, Service } from '@angular/core';
import { WebsocketService } from '@app/session/data/websocket.service';
import { merge, type Observable, share, tap } from 'rxjs';
import { RoPublishService } from './ro-publish.service';
import { SitesPagesService } from './sites-pages.service';

/** Emits when an article or a report may have changed, so that lists of news can be loaded again. */
@Service()
export class SiteNewsService {
  private readonly pages = inject(SitesPagesService);
  private readonly sitePages = inject(RoPublishService);
  private readonly socket = inject(WebsocketService);

  readonly articleChanges: Observable<unknown> = merge(
    this.pages.ownNewsChanges,
    this.socket.pushes('saveSitesPage'),
    this.socket.reconnected,
  ).pipe(
    tap(() => this.sitePages.clearPageCache()),
    share(),
  );
}
