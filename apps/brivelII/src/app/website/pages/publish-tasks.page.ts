/*
 * Follows a publishing run that is controlled from outside through two subjects: one with the list
 * of tasks, one that tells when the run is over. The tasks become a signal, from which the
 * counter, the running task and the failures are derived. A task's status has three values:
 * undefined while it is waiting or running, true when done and false when failed. At the end the
 * modal closes itself, or stays open with a close button if a task failed.
 */
import {
  afterRenderEffect,
  Component,
  computed,
  ElementRef,
  inject,
  input,
  signal,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed, toObservable, toSignal } from '@angular/core/rxjs-interop';
import { LanguageService } from '@app/platform/data/language.service';
import { NetworkService } from '@app/platform/data/network.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import { type BehaviorSubject, filter, switchMap } from 'rxjs';
import type { PublishTask } from '../data/publish-routes';

/** Shows the progress of publishing. It closes automatically if there were no errors. */
@Component({
  selector: 'app-publish-task-modal',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-header>
      <ion-toolbar>
        <ion-title>
          <h1 class="clip">{{ 'website.publish.tasks' | translate }}</h1>
        </ion-title>
        <ion-buttons slot="end">
          <span role="status">{{ completedCount() }} / {{ tasks().length }}</span>
          <ion-button
            fill="clear"
            [attr.aria-expanded]="!minimised()"
            [attr.aria-label]="'website.publish.tasks' | translate"
            (click)="toggleMinimised()"
          >
            <ion-icon slot="icon-only" [name]="minimised() ? 'chevron-up' : 'chevron-down'" />
          </ion-button>
        </ion-buttons>
      </ion-toolbar>
    </ion-header>
    <div class="tasks" #scroller>
      @if (!isOnline()) {
        <p class="chip" role="status">
          <ion-icon name="cloud-offline-outline" />{{ 'website.publish.offline' | translate }}
        </p>
      }
      <ion-list>
        @for (task of tasks(); track $index) {
          <ion-item>
            <ion-label>
              {{ language.text(task.taskTitle, { name: task.name }) }}
              @if (task.reason) {
                @for (why of splitReasons(task.reason); track $index) {
                  <p>{{ why.name }}{{ why.text | translate }}</p>
                }
              }
            </ion-label>
            @if (task.status) {
              <ion-icon
                slot="end"
                class="done"
                name="checkmark-circle"
                [attr.aria-label]="'website.publish.done' | translate"
              />
            } @else if (task.status === false) {
              <ion-icon
                slot="end"
                class="failed"
                name="close-circle"
                [attr.aria-label]="'website.publish.failed' | translate"
              />
            } @else {
              <ion-icon slot="end" name="ellipse-outline" aria-hidden="true" />
            }
            @if ($index === runningIndex()) {
              <ion-progress-bar type="indeterminate" />
            }
          </ion-item>
        }
      </ion-list>
    </div>
    @if (isOver() && hasFailedTask()) {
      <div class="end">
        <p>{{ 'website.publish.stays' | translate }}</p>
        <ion-button expand="block" (click)="close()">{{ 'website.publish.close' | translate }}</ion-button>
      </div>
    }
  `,
  styles: `
    :host {
      position: relative;
      contain: content;
      background: var(--page);
    }
    .tasks {
      display: grid;
      gap: var(--space-3);
      max-block-size: min(220px, 35vh);
      padding: 0 var(--space-4) var(--space-4);
      overflow: auto;
    }
    .end {
      padding: 0 var(--space-4) var(--space-4);
    }
    :host-context(.min) :is(.tasks, .end) {
      display: none;
    }
    .done {
      color: var(--yes);
    }
    .failed {
      color: var(--no);
    }
    ion-progress-bar {
      position: absolute;
      inset: auto 0 0;
    }
  `,
})
export class PublishTaskModalComponent extends ModalScreen<void> {
  protected readonly language = inject(LanguageService);
  /**
   * Needed by toggleMinimised to reach the surrounding modal, which lies outside this component's
   * template.
   */
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  readonly taskBehaviourSubject = input.required<BehaviorSubject<PublishTask[]>>();
  readonly over = input.required<BehaviorSubject<boolean>>();

  private readonly taskList = viewChild.required<ElementRef<HTMLElement>>('scroller');
  /**
   * Assumes a connection until the service reports one way or the other, so the offline note does
   * not appear too early.
   */
  protected readonly isOnline = toSignal(inject(NetworkService).connected, { initialValue: true });
  protected readonly minimised = signal(false);
  /**
   * The input holds a subject, not the tasks themselves. switchMap subscribes to it and drops the
   * previous one if the input is replaced. The empty list covers the time before the input can be
   * read.
   */
  protected readonly tasks = toSignal(
    toObservable(this.taskBehaviourSubject).pipe(switchMap((subject) => subject)),
    { initialValue: [] },
  );
  /**
   * Failed tasks are not counted, so a run of 5 tasks with one failure ends at 4 / 5.
   */
  protected readonly completedCount = computed(() => this.tasks().filter(({ status }) => status).length);
  /**
   * Compares with false explicitly, because undefined means the task has no result yet.
   */
  protected readonly hasFailedTask = computed(() => this.tasks().some(({ status }) => status === false));
  protected readonly isOver = signal(false);
  /**
   * The first task without a result counts as the running one. This is -1 when each task has a
   * result, and then no progress bar is shown.
   */
  protected readonly runningIndex = computed(() =>
    this.tasks().findIndex(({ status }) => status === undefined),
  );

  constructor() {
    super();
    // A required input cannot be read yet in the constructor. toObservable reads it later in an
    // effect, but has to be created here, as does takeUntilDestroyed, because both need the
    // injection context.
    toObservable(this.over)
      .pipe(
        switchMap((over) => over),
        filter(Boolean),
        takeUntilDestroyed(),
      )
      .subscribe(() => this.endProgress());
    // Runs after rendering, when the list items exist, and again when runningIndex changes.
    afterRenderEffect(() => this.scrollToRunningTask());
  }

  /**
   * Checks for failures at the moment the run ends, so the last task's status has to be emitted
   * before the end is announced.
   */
  private endProgress(): void {
    this.isOver.set(true);
    // Errors stay visible until the person closes the list.
    if (!this.hasFailedTask()) {
      void this.close();
    }
  }

  /** Scrolls to the current task. The previous task stays visible above it. */
  private scrollToRunningTask(): void {
    const list = this.taskList().nativeElement;
    const previousTask = list.querySelectorAll('ion-item')[this.runningIndex() - 1];
    // There is no previous task while the first one is running (index -1) or after the last result
    // (index -2).
    if (!previousTask) return;
    // Both positions are relative to the window, so their difference is how far to scroll: an item
    // at 180 in a list at 100 gives 80. An item above the visible part gives a negative number and
    // scrolls up.
    const distance = previousTask.getBoundingClientRect().top - list.getBoundingClientRect().top;
    list.scrollBy({ top: distance, behavior: 'smooth' });
  }

  /**
   * Splits the error messages of a task into lines. If the task has several pages, each line starts with the page's
   * name.
   */
  protected splitReasons(reasons: string): { name: string; text: string }[] {
    return reasons.split('\n').map((line) => {
      // "News: May: website.x" gives the name "News: May: " and the key "website.x", because the
      // name extends until "website." follows. A line that does not match, such as a key alone,
      // has an empty name and is used whole as the text.
      const [, pageName = '', textKey = line] = /^(.+?: )(website\..+)$/.exec(line) ?? [];
      return { name: pageName, text: textKey };
    });
  }

  protected toggleMinimised(): void {
    this.minimised.update((isMinimised) => !isMinimised);
    // The class goes on the modal, so that styles outside this component can react as well. In
    // here, :host-context(.min) hides the tasks and the end section. The signal is updated first,
    // because its new value decides whether the class is set.
    this.element.closest('ion-modal')?.classList.toggle('min', this.minimised());
  }
}
