import { Component, computed, effect, input, output, type Resource, signal } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import type { Loadable } from '@common/loadable';
import { TranslatePipe } from '@ngx-translate/core';
import { NotLoadedComponent } from './not-loaded.component';

/** After this time, people see a message that loading takes longer than usual. */
const SLOW_LOADING_MS = 15_000;

/**
 * Stands in for a list or a page that has no data to show. While the data is loading, it shows a placeholder, which child
 * elements can replace. If loading has failed, it shows an error with a button to try again. If there is no data, it
 * shows a message.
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
        @if (isLoadingSlowly()) {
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
  /** The translation keys of the message that appears if there is no data. */
  readonly emptyTitle = input('');
  readonly emptyText = input('');
  readonly icon = input('');
  /** The translation key of the button below this message. */
  readonly actionText = input('');
  readonly action = output<void>();
  readonly retry = output<void>();

  protected readonly state = computed(() => {
    const value = toLoadable(this.value());
    if (value === undefined) return 'unknown';
    if (value === false) return 'failed';

    const isEmptyList = Array.isArray(value) && !value.length;
    return value === null || isEmptyList ? 'none' : 'known';
  });
  /** True if loading takes long. The app repeats the request by itself, so people only need to wait. */
  protected readonly isLoadingSlowly = signal(false);

  constructor() {
    effect((onCleanup) => {
      if (this.state() !== 'unknown') return;
      const timer = setTimeout(() => this.isLoadingSlowly.set(true), SLOW_LOADING_MS);
      onCleanup(() => {
        clearTimeout(timer);
        this.isLoadingSlowly.set(false);
      });
    });
  }
}

/** Returns the loaded data, undefined while it is loading, or false if loading has failed. */
function toLoadable(source: Loadable<unknown> | Resource<unknown>): unknown {
  if (!isResource(source)) return source;
  if (source.status() === 'error') return false;

  const value = source.hasValue() ? source.value() : undefined;
  // Show the placeholder again while a failed request is repeated.
  const isRetrying = value === false && source.isLoading();
  return isRetrying ? undefined : value;
}

function isResource(value: unknown): value is Resource<unknown> {
  return typeof value === 'object' && value !== null && 'hasValue' in value && 'status' in value;
}
