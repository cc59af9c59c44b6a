import { Component, computed, input } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { type Observable, switchMap } from 'rxjs';
import { ModalScreen } from '../modal.service';

/** How far a loop of requests has come. Run the loop with `ProgressService`. */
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
      @if (canStop()) {
        <ion-button fill="outline" (click)="close()">{{ 'shared.stop' | translate }}</ion-button>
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
export class ProgressModalComponent extends ModalScreen<void> {
  readonly heading = input.required<string>();
  readonly progressIndexBehaviour = input.required<Observable<number>>();
  readonly total = input.required<number>();
  /** A button ends the work before all is done. */
  readonly canStop = input(false);

  private readonly latest = toSignal(
    toObservable(this.progressIndexBehaviour).pipe(switchMap((steps) => steps)),
  );
  protected readonly index = computed(() => this.latest() ?? 0);

  /** The work goes on, and closes it. */
  protected override mayLeave(): boolean {
    return this.canStop();
  }
}
