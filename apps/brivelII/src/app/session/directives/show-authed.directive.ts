import { Directive, effect, inject, input, TemplateRef, ViewContainerRef } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { UserAccountService } from '../data/user-account.service';

/** Shows a part of a template only to people who are signed in, or with `false` only to visitors. */
@Directive({ selector: '[appShowAuthed]' })
export class ShowAuthedDirective {
  readonly appShowAuthed = input.required<boolean>();

  constructor() {
    const view = inject(ViewContainerRef);
    const template = inject<TemplateRef<unknown>>(TemplateRef);
    const authenticated = toSignal(inject(UserAccountService).isAuthenticated);
    effect(() => {
      view.clear();
      if (authenticated() === this.appShowAuthed()) {
        view.createEmbeddedView(template);
      }
    });
  }
}
