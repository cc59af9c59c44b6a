import { Component, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { TranslatePipe } from '@ngx-translate/core';
import { WebsocketService } from '../data/websocket.service';

/** What hasn't reached the server yet. It shows only what takes long enough to be worth a look. */
@Component({
  selector: 'app-queue-badges',
  imports: [TranslatePipe],
  template: `
    @if (persisted().length; as count) {
      <span class="kept">{{ 'session.kept' | translate }} {{ count }}</span>
    }
    @if (unanswered().length; as count) {
      <span class="sent">{{ 'session.unanswered' | translate }} {{ count }}</span>
    }
  `,
  styleUrl: './queue-badges.component.css',
  host: { 'aria-hidden': 'true' },
})
export class QueueBadgesComponent {
  private readonly socket = inject(WebsocketService);

  protected readonly persisted = toSignal(this.socket.persistedQueue, { initialValue: [] });
  protected readonly unanswered = toSignal(this.socket.ackerTrackerObs, { initialValue: [] });
}
