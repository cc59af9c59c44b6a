/*
 * Renders a button that acts as the CDK handle of the draggable entry around it. Pointer drags go
 * through the `CdkDragHandle` host directive and key presses through `moveByKey`, so both ways of
 * moving work on the same `CdkDrag`.
 */
import { CdkDrag, CdkDragHandle } from '@angular/cdk/drag-drop';
import { Component, inject, input } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { moveByKey } from '../move-by-key';

/** A handle to move an entry of a list, by dragging or with the arrow keys. */
@Component({
  selector: 'app-drag-grip',
  imports: [ionic, TranslatePipe],
  template: `
    <button
      type="button"
      [attr.aria-label]="'shared.moveNamed' | translate: { name: entryName() }"
      (keydown)="moveEntry($event)"
    >
      <ion-icon name="reorder-two-outline" />
    </button>
  `,
  styles: `
    button {
      display: grid;
      place-items: center;
      min-inline-size: 36px;
      min-block-size: var(--touch);
      color: var(--ink-soft);
      cursor: grab;
      touch-action: none;
    }
  `,
  hostDirectives: [CdkDragHandle],
})
export class DragGripComponent {
  /**
   * This injection isn't optional: outside an element with `cdkDrag`, Angular throws when it
   * creates the grip.
   */
  private readonly drag = inject(CdkDrag);

  readonly entryName = input.required<string>();

  /**
   * Receives each keydown on the button, including Tab, and leaves the choice of keys to
   * `moveByKey`.
   */
  protected moveEntry(event: KeyboardEvent): void {
    moveByKey(event, this.drag);
  }
}
