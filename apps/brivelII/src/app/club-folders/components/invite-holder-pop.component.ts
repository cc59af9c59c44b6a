import { NgComponentOutlet } from '@angular/common';
import { Component, input, type Type } from '@angular/core';

/** Shows a link to invite members to the club. */
@Component({
  selector: 'app-invite-holder-pop',
  imports: [NgComponentOutlet],
  template: `
    @for (panel of panels(); track panel) {
      <ng-container [ngComponentOutlet]="panel" />
    }
  `,
})
export class InviteHolderPopComponent {
  /** The components to show. Load them before this popover opens, because it is positioned by its initial size. */
  readonly panels = input.required<readonly Type<unknown>[]>();
}
