import { Component, computed, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { TranslatePipe } from '@ngx-translate/core';
import { map } from 'rxjs';
import { isWritten } from '../data/queue-rules';
import { WebsocketService } from '../data/websocket.service';

/** What hasn't reached the server yet. It shows only what takes long enough to be worth a look. */
@Component({
  selector: 'app-queue-badges',
  imports: [TranslatePipe],
  template: `
    @if (inBar()) {
      @if (all(); as count) {
        · {{ 'session.kept' | translate }} {{ count }}
      }
    } @else {
      @if (persisted().length; as count) {
        <span class="kept">{{ 'session.kept' | translate }} {{ count }}</span>
      }
      @if (written().length; as count) {
        <span class="sent">{{ 'session.unanswered' | translate }} {{ count }}</span>
      }
    }
  `,
  styleUrl: './queue-badges.component.css',
  host: { '[class.floating]': '!inBar()', '[attr.aria-hidden]': '!inBar() || null' },
})
export class QueueBadgesComponent {
  /** As a part of the line that says that there is no connection. */
  readonly inBar = input(false);
  /** What waits elsewhere, such as messages. */
  readonly others = input(0);

  private readonly socket = inject(WebsocketService);
  protected readonly persisted = toSignal(this.socket.persistedQueue.pipe(map(byPeople)), {
    initialValue: [],
  });
  protected readonly written = toSignal(this.socket.ackerTrackerObs.pipe(map(byPeople)), {
    initialValue: [],
  });
  protected readonly all = computed(
    () =>
      new Set([...this.persisted(), ...this.written()].map(({ wsSendData }) => wsSendData.metadata.uuid))
        .size + this.others(),
  );
}

/** Nobody minds when the app's own questions wait. */
function byPeople<Entry extends { wsSendData: { method: string } }>(entries: readonly Entry[]): Entry[] {
  return entries.filter(({ wsSendData }) => isWritten(wsSendData.method));
}
