import { Component, computed, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { TranslatePipe } from '@ngx-translate/core';
import { map } from 'rxjs';
import { isWritten } from '../data/queue-rules';
import { WebsocketService } from '../data/websocket.service';

/**
 * Shows how many requests haven't reached the server yet. The badges appear only after some seconds, so short delays
 * stay invisible.
 */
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
  /** True if the count is shown in the banner for a missing connection, and not as badges. */
  readonly inBar = input(false);
  /** The number of unsent items that aren't requests, such as chat messages. */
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

/** Returns the requests with something that the person wrote or did. Those that only load data aren't counted. */
function byPeople<Entry extends { wsSendData: { method: string } }>(entries: readonly Entry[]): Entry[] {
  return entries.filter(({ wsSendData }) => isWritten(wsSendData.method));
}
