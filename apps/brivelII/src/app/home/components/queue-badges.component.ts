import { Component, computed, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { savesUserInput } from '@app/session/data/queue-rules';
import { WebsocketService } from '@app/session/data/websocket.service';
import { TranslatePipe } from '@ngx-translate/core';
import { map } from 'rxjs';

/**
 * Shows how many requests haven't reached the server yet. The badges appear only after some seconds, so short delays
 * stay invisible.
 */
@Component({
  selector: 'app-queue-badges',
  imports: [TranslatePipe],
  template: `
    @if (inBar()) {
      @if (totalCount(); as count) {
        · {{ 'session.kept' | translate }} {{ count }}
      }
    } @else {
      @if (persistedRequests().length; as count) {
        <span class="kept">{{ 'session.kept' | translate }} {{ count }}</span>
      }
      @if (sentRequests().length; as count) {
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
  readonly otherCount = input(0);

  private readonly socket = inject(WebsocketService);
  protected readonly persistedRequests = toSignal(this.socket.persistedQueue.pipe(map(onlyUserInput)), {
    initialValue: [],
  });
  protected readonly sentRequests = toSignal(this.socket.ackerTrackerObs.pipe(map(onlyUserInput)), {
    initialValue: [],
  });
  protected readonly totalCount = computed(() => {
    // A persisted request that was just sent is in both lists.
    const requests = [...this.persistedRequests(), ...this.sentRequests()];
    const requestIds = new Set(requests.map(({ wsSendData }) => wsSendData.metadata.uuid));
    return requestIds.size + this.otherCount();
  });
}

/** Returns the requests with something that the person wrote or did. Those that only load data aren't counted. */
function onlyUserInput<Request extends { wsSendData: { method: string } }>(
  requests: readonly Request[],
): Request[] {
  return requests.filter(({ wsSendData }) => savesUserInput(wsSendData.method));
}
