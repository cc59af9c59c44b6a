/*
 * Turns the commands of a service into the state of an iframe: whether it exists, whether it is
 * visible, and when the login form is posted into it. Existing and being visible are separate, so
 * a hidden frame keeps its loaded page until a command removes it. The form reaches the iframe
 * through its target, which has to match the iframe's name.
 */
import { Component, effect, type ElementRef, inject, signal, viewChild } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { Environment } from '@common/environment';
import { TranslatePipe } from '@ngx-translate/core';
import { type FrameCommand, OldBrivelService } from '../data/old-brivel.service';
import { oldBrivelLoginUrl, submitLogin } from '../data/old-login-form';

/** Shows the older web app in a frame that slides over this app. */
@Component({
  selector: 'app-old-brivel',
  imports: [TranslatePipe],
  template: `
    @if (frameExists()) {
      <iframe
        #frame
        id="oldBrivelIFrame"
        name="oldBrivelIFrame"
        [class.visible]="visible()"
        [attr.inert]="visible() ? null : ''"
        [title]="'oldBrivel.title' | translate"
      ></iframe>
    }
    <form #secureLogin name="secureLogin" method="post" target="oldBrivelIFrame" hidden [action]="loginUrl">
      <input type="hidden" name="jsonInput" />
    </form>
  `,
  styles: `
    iframe {
      position: fixed;
      inset: 0;
      z-index: 30000;
      inline-size: 100%;
      block-size: 100%;
      border: 0;
      background: white;
      opacity: 0;
      transform: translateY(-100%);
      transition:
        transform 1s,
        opacity 1s;
    }
    .visible {
      opacity: 1;
      transform: none;
    }
    @media (prefers-reduced-motion: reduce) {
      iframe {
        transition: none;
      }
    }
  `,
})
export class OldBrivelFrameComponent {
  private readonly oldBrivel = inject(OldBrivelService);
  private readonly frame = viewChild<ElementRef<HTMLIFrameElement>>('frame');
  private readonly form = viewChild.required<ElementRef<HTMLFormElement>>('secureLogin');

  protected readonly loginUrl = oldBrivelLoginUrl(Environment.oldWebApp);
  protected readonly frameExists = signal(false);
  protected readonly visible = signal(false);

  constructor() {
    this.oldBrivel
      .getShowHide()
      .pipe(takeUntilDestroyed())
      .subscribe((command) => this.runCommand(command));
    // Runs again when the iframe appears or goes, so the service holds the current element, or
    // undefined while there is none.
    effect(() => {
      this.oldBrivel.frame = this.frame()?.nativeElement;
    });
  }

  private runCommand({ visible, remove, jsonInput: login }: FrameCommand): void {
    // Undefined leaves the visibility as it is. Only true or false changes it.
    if (visible !== undefined) {
      this.visible.set(visible);
    }
    if (remove) {
      this.frameExists.set(false);
    }
    // A login is ignored while a frame exists. Removal has to be handled before this check, so
    // that a command with both remove and a login posts the login again.
    if (login && !this.frameExists()) {
      this.frameExists.set(true);
      submitLogin(() => this.form().nativeElement, login);
    }
  }
}
