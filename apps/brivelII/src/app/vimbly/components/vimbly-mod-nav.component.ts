/*
 * Offers up to three ways out of a section: back, done and on. The parent passes in everything the
 * buttons work with. The two neighbours are computed from the post and the index of the current
 * section, and a button without a neighbour isn't rendered. Back and on call the builder service,
 * while the check mark emits on `desktopSection` instead.
 */
import { Component, computed, input } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import type { BehaviorSubject } from 'rxjs';
import type { PostUpdater } from '../data/sections';
import type { VimblyBuilderService } from '../data/vimbly-builder.service';

/** The buttons at the foot of each section in the builder, which lead to the previous and the next section. */
@Component({
  selector: 'app-vimbly-mod-nav',
  imports: [ionic, TranslatePipe],
  template: `
    @if (previousSection(); as section) {
      <ion-button fill="outline" (click)="vimblyBuilderService().previous()">
        <ion-icon slot="start" name="arrow-back" />
        {{ 'Vimbly.builder.buttonLabels.' + (section.heading || section.type) | translate }}
      </ion-button>
    }
    <ion-button
      class="done"
      fill="outline"
      [attr.aria-label]="'Vimbly.builder.components.done' | translate"
      (click)="desktopSection().next('')"
    >
      <ion-icon slot="icon-only" name="checkmark" />
    </ion-button>
    @if (nextSection(); as section) {
      <ion-button fill="outline" [disabled]="disabled()" (click)="vimblyBuilderService().next()">
        {{ 'Vimbly.builder.buttonLabels.' + (section.heading || section.type) | translate }}
        <ion-icon slot="end" name="arrow-forward" />
      </ion-button>
    }
  `,
  styles: `
    :host {
      display: flex;
      gap: var(--space-2);
      padding: var(--space-2) var(--space-4) calc(var(--ion-safe-area-bottom, 0px) + var(--space-4));
    }
    /* The buttons share the row. A button with a longer label gets more space. */
    ion-button {
      --padding-start: var(--space-2);
      --padding-end: var(--space-2);
      flex: 1 1 auto;
      min-inline-size: 0;
      margin: 0;
    }
    .done {
      flex: 0 0 72px;
      --border-radius: var(--radius-control);
    }
  `,
})
export class VimblyModNavComponent {
  /**
   * The position of the section that these buttons belong to. Both neighbours are looked up from
   * it, so it must match the section on the screen.
   */
  readonly sectionIndex = input.required<number>();
  /**
   * Used only to read the current post, on which the neighbours can depend.
   */
  readonly postUpdater = input.required<PostUpdater>();
  /**
   * The parent's own subject, not a copy. The check mark emits on it directly, so all its
   * subscribers are told.
   */
  readonly desktopSection = input.required<BehaviorSubject<string>>();
  /**
   * Passed in by the parent instead of injected, so the buttons act on the same builder as the
   * section around them. The import is for the type alone.
   */
  readonly vimblyBuilderService = input.required<VimblyBuilderService>();
  /** Disables the buttons, for example while the post has no match. */
  readonly disabled = input(false);

  protected readonly previousSection = computed(() => this.findNeighbour(-1));
  /**
   * The button for this neighbour is the one bound to `disabled`. The way back and the check mark
   * stay usable.
   */
  protected readonly nextSection = computed(() => this.findNeighbour(1));

  /**
   * Leaves the arithmetic to the service. For the section at index 2, the way back passes 2 and
   * -1, not 1. The result also supplies the label of the button: its heading or, if that is empty,
   * its type.
   */
  private findNeighbour(step: 1 | -1) {
    return this.vimblyBuilderService().findNeighbour(this.postUpdater().post(), this.sectionIndex(), step);
  }
}
