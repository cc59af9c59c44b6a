import { NgComponentOutlet } from '@angular/common';
import { Component, input, type Type } from '@angular/core';

/** The way into the club, to share it with members. */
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
  /** Loaded before: a popover finds its place by what is in it from the beginning. */
  readonly panels = input.required<readonly Type<unknown>[]>();
}
