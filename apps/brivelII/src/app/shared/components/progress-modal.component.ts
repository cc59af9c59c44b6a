import { Component, computed, inject, input } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { WebsocketService } from '@app/session/data/websocket.service';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { combineLatest, map, type Observable, of, switchMap, timer } from 'rxjs';
import { ModalScreen } from '../modal.service';

/** People only see a message about a lost connection after this time, because most interruptions are short. */
const OFFLINE_MESSAGE_DELAY_MS = 2000;

/** Shows the progress of a series of requests. Use `ProgressService` to run them. */
@Component({
  selector: 'app-progress-modal',
  imports: [ionic, TranslatePipe],
  template: `
    <div>
      <h2>{{ heading() }}</h2>
      <p aria-live="polite">
        @if (index(); as index) {
          {{ index }} {{ 'of' | translate }} {{ total() }}
        } @else {
          <ion-spinner />
        }
      </p>
      <ion-progress-bar [value]="index() / total()" [attr.aria-label]="heading()" />
      @if (isOffline()) {
        <p role="alert">{{ 'shared.waitsForConnection' | translate }}</p>
      }
      @if (canStop() || isOffline()) {
        <ion-button fill="outline" (click)="close('left')">{{ 'shared.stop' | translate }}</ion-button>
      }
    </div>
  `,
  styles: `
    div {
      display: grid;
      gap: var(--space-3);
      padding: var(--space-5);
      text-align: center;
    }
    h2 {
      font: var(--kit-title);
    }
    p {
      min-block-size: 28px;
    }
  `,
})
export class ProgressModalComponent extends ModalScreen<'left'> {
  private readonly socket = inject(WebsocketService);

  readonly heading = input.required<string>();
  readonly progressIndexBehaviour = input.required<Observable<number>>();
  readonly total = input.required<number>();
  /** Shows a button to stop before everything is done. */
  readonly canStop = input(false);

  private readonly latestIndex = toSignal(
    toObservable(this.progressIndexBehaviour).pipe(switchMap((steps) => steps)),
  );
  protected readonly index = computed(() => this.latestIndex() ?? 0);

  /** True if the connection is lost. The next request then waits until the connection is back. */
  protected readonly isOffline = toSignal(
    // Check the network and the socket, because the socket can seem open long after the network is gone.
    combineLatest([this.socket.networkConnected, this.socket.socketConnected]).pipe(
      map(([hasNetwork, socketState]) => hasNetwork && socketState === 'isOpenWs'),
      switchMap((isConnected) => (isConnected ? of(false) : emitTrueAfter(OFFLINE_MESSAGE_DELAY_MS))),
    ),
  );

  /** People can't close the modal before all requests are done, unless `canStop` is set. */
  protected override canLeave(): boolean {
    return this.canStop();
  }
}

function emitTrueAfter(milliseconds: number): Observable<boolean> {
  return timer(milliseconds).pipe(map(() => true));
}
