/*
 * Loads a server page into a frame by submitting a hidden form that targets the frame by its name.
 * The support flag of the current user decides whether the template has the frame and the form at
 * all. Once it is true, the constructor follows the club codes, and each new code goes into the
 * hidden field before the form is sent again. Opening and closing the panel only changes the
 * height of the frame, so the page stays loaded.
 */
import { Component, type ElementRef, inject, signal, viewChild } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { UserAccountService } from '@app/session/data/user-account.service';
import { AdminService } from '@app/shared/data/admin.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Environment } from '@common/environment';
import { TranslatePipe } from '@ngx-translate/core';
import { distinctUntilChanged, filter, map, switchMap } from 'rxjs';
import { adminPageClubCodes, EMPTY_PAGE } from '../data/admin-frame';

/** Shows the support team a page about a club, which the server creates. The club is that of the current chat. */
@Component({
  selector: 'app-adminapp',
  imports: [ionic, TranslatePipe],
  template: `
    @if (isSupport()) {
      <div [class.open]="open()">
        <button type="button" [attr.aria-expanded]="open()" (click)="open.set(!open())">
          <ion-icon [name]="open() ? 'chevron-down' : 'briefcase-outline'" />{{
            'oldBrivel.admin' | translate
          }}
        </button>
        <iframe id="adminFrame" name="adminFrame" [title]="'oldBrivel.admin' | translate"></iframe>
      </div>
      <form #adminForm name="adminForm" method="get" target="adminFrame" hidden [action]="address">
        <input type="hidden" name="voucherCode" [value]="voucherCode()" />
        <input type="hidden" name="dec" value="none" />
      </form>
    }
  `,
  styles: `
    :host {
      display: none;
    }
    :host-context(.wide) {
      display: block;
    }
    div {
      position: fixed;
      inset: auto auto 0 var(--space-4);
      z-index: 900;
      overflow: hidden;
      inline-size: 380px;
      border-radius: var(--radius-control) var(--radius-control) 0 0;
      background: var(--card);
      box-shadow: var(--shadow-float);
    }
    button {
      display: flex;
      align-items: center;
      gap: var(--space-2);
      inline-size: 100%;
      min-block-size: var(--touch);
      padding-inline: var(--space-3);
      font: var(--text-name);
    }
    iframe {
      display: block;
      inline-size: 100%;
      block-size: 0;
      border: 0;
    }
    .open iframe {
      block-size: 60vh;
    }
  `,
})
export class AdminAppFrameComponent {
  private readonly account = inject(UserAccountService);
  private readonly form = viewChild<ElementRef<HTMLFormElement>>('adminForm');
  /**
   * The user record can change for many reasons. Only a change of the flag itself gets through, so
   * the codes aren't subscribed to again for each new record.
   */
  private readonly support = this.account.currentUser.pipe(
    map(({ isSupportUser }) => !!isSupportUser),
    distinctUntilChanged(),
  );

  /**
   * The address stays the same for all clubs. The form uses GET, so the browser adds the hidden
   * fields as the query, for example `voucherCode=12&dec=none` for the code 12.
   */
  protected readonly address = `${Environment.webHost}/adminapp/Dravo/VoucherInfo.do`;
  /**
   * False until the first user record arrives, so the panel doesn't appear too early.
   */
  protected readonly isSupport = toSignal(this.support, { initialValue: false });
  protected readonly open = signal(false);
  protected readonly voucherCode = signal('');

  constructor() {
    const codes = inject(AdminService).getVoucherCode();
    this.support
      .pipe(
        filter(Boolean),
        switchMap(() => adminPageClubCodes(codes, Environment.templateClub || EMPTY_PAGE)),
        takeUntilDestroyed(),
      )
      .subscribe((code) => {
        // If the person is no longer support when the timer fires, the form has left the template
        // and nothing is submitted.
        this.voucherCode.set(code);
        // Submit the form after Angular has put the new code into it.
        setTimeout(() => this.form()?.nativeElement.submit(), 100);
      });
  }
}
