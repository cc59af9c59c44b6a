import { Component, computed, effect, input, output, type Resource, signal } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import type { Loadable } from '@common/loadable';
import { TranslatePipe } from '@ngx-translate/core';
import { NotLoadedComponent } from './not-loaded.component';

/** Longer than a slow answer takes. */
const PATIENCE = 15_000;

/**
 * Stands beside what a screen shows of something it asked for, and speaks while there is nothing to show: its shape
 * until it is known, a failure with another try, or that there is none, with the next step. What is put inside takes
 * the place of the usual shape.
 */
@Component({
  selector: 'app-loading-state',
  imports: [ionic, NotLoadedComponent, TranslatePipe],
  template: `
    @switch (state()) {
      @case ('unknown') {
        <ng-content>
          <ion-list aria-busy="true">
            @for (line of [70, 50, 60]; track line) {
              <ion-item><ion-skeleton-text [style.inline-size.%]="line" /></ion-item>
            }
          </ion-list>
        </ng-content>
        @if (isLate()) {
          <p class="late" role="status">{{ 'shared.late' | translate }}</p>
        }
      }
      @case ('failed') {
        <app-not-loaded role="alert" (retry)="retry.emit()" />
      }
      @case ('none') {
        @if (emptyTitle()) {
          <div class="empty">
            @if (icon()) {
              <ion-icon [name]="icon()" aria-hidden="true" />
            }
            <h2>{{ emptyTitle() | translate }}</h2>
            @if (emptyText()) {
              <p>{{ emptyText() | translate }}</p>
            }
            @if (actionText()) {
              <ion-button (click)="action.emit()">{{ actionText() | translate }}</ion-button>
            }
          </div>
        }
      }
    }
  `,
  styles: `
    :host {
      display: contents;
    }
    .late {
      padding: var(--space-3) var(--space-4);
      color: var(--ink-soft);
      text-align: center;
      text-wrap: balance;
    }
    .empty ion-icon {
      font-size: 56px;
      color: var(--ink-soft);
    }
  `,
})
export class LoadingStateComponent {
  readonly value = input.required<Loadable<unknown> | Resource<unknown>>();
  /** What it means that there is none, and more about it. */
  readonly emptyTitle = input('');
  readonly emptyText = input('');
  readonly icon = input('');
  /** The next step, on a button. */
  readonly actionText = input('');
  readonly action = output<void>();
  readonly retry = output<void>();

  protected readonly state = computed(() => {
    const known = valueOf(this.value());
    if (known === undefined) return 'unknown';
    if (known === false) return 'failed';
    return known === null || (Array.isArray(known) && !known.length) ? 'none' : 'known';
  });
  /** What stays unanswered is asked again and again: who waits hears that nobody has forgotten them. */
  protected readonly isLate = signal(false);

  constructor() {
    effect((onCleanup) => {
      if (this.state() !== 'unknown') return;
      const timer = setTimeout(() => this.isLate.set(true), PATIENCE);
      onCleanup(() => {
        clearTimeout(timer);
        this.isLate.set(false);
      });
    });
  }
}

function valueOf(known: Loadable<unknown> | Resource<unknown>): unknown {
  if (!isResource(known)) return known;
  if (known.status() === 'error') return false;
  const value = known.hasValue() ? known.value() : undefined;
  // What failed and is asked for again isn't known.
  return value === false && known.isLoading() ? undefined : value;
}

function isResource(known: unknown): known is Resource<unknown> {
  return typeof known === 'object' && known !== null && 'hasValue' in known && 'status' in known;
}
