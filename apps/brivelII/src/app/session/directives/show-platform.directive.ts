import { Directive, effect, inject, input, TemplateRef, ViewContainerRef } from '@angular/core';
import { Platform } from '@ionic/angular/platform';

/** Shows a part of a template only on one platform, such as "ios" or "android". */
@Directive({ selector: '[appShowPlatform]' })
export class ShowPlatformDirective {
  readonly appShowPlatform = input.required<Parameters<Platform['is']>[0]>();

  constructor() {
    const view = inject(ViewContainerRef);
    const template = inject<TemplateRef<unknown>>(TemplateRef);
    const platform = inject(Platform);
    effect(() => {
      view.clear();
      if (platform.is(this.appShowPlatform())) {
        view.createEmbeddedView(template);
      }
    });
  }
}
