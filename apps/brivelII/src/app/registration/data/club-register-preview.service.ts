import { DestroyRef, inject, Injectable } from '@angular/core';
import { NavigationEnd, Router } from '@angular/router';
import { UserAccountService } from '@app/session/data/user-account.service';
import { Environment } from '@common/environment';
import { BehaviorSubject, filter, fromEvent, type Subscription } from 'rxjs';

/** A message from an administrator's page, which shows the registration in a frame as a preview. */
export interface ParentMessage {
  demo?: true;
  theString?: string;
  theForm?: string;
  theControl?: string;
}

/** Connects the registration with an administrator's preview: it reports the current step, and receives sample data. */
@Injectable({ providedIn: 'root' })
export class ClubRegisterPreviewService {
  private readonly account = inject(UserAccountService);
  private readonly router = inject(Router);

  /** The current step, as reported by the page. */
  readonly regEventBehaviour = new BehaviorSubject('');
  readonly fromParent = new BehaviorSubject<ParentMessage | undefined>(undefined);

  constructor() {
    const { parentOrigin } = Environment.registrationPreview;
    if (window.self === window.top || !parentOrigin) return;
    const followed = this.init();
    inject(DestroyRef).onDestroy(() => followed.forEach((one) => one.unsubscribe()));
  }

  private init(): Subscription[] {
    // The preview uses the administrator's browser, so it must not store anything there.
    this.account.loggedInUsingAssume = true;
    const followed = [
      this.router.events
        .pipe(filter((event) => event instanceof NavigationEnd))
        .subscribe(() => this.tell(`CHILD:${this.router.url}`)),
      fromEvent<MessageEvent>(window, 'message').subscribe((event) => this.eventHandler(event)),
    ];
    this.tell(`CHILDREADY:${this.router.url}`);
    return [
      ...followed,
      this.regEventBehaviour.pipe(filter(Boolean)).subscribe((step) => this.tell(`CHILD:${step}`)),
    ];
  }

  private tell(text: string): void {
    window.parent.postMessage(text, Environment.registrationPreview.parentOrigin);
  }

  private eventHandler({ data, origin, source }: MessageEvent): void {
    const isParent =
      source === window.parent && Environment.registrationPreview.acceptedOrigins.includes(origin);
    if (!isParent || typeof data !== 'string') return;
    if (data.includes('REGPREVIEW') || !data.includes('{"action')) return;

    const command = parse(data);
    if (command?.action === 'PARENTWRITE') {
      this.fromParent.next(command.data);
    }
    if (command?.action !== 'INSERT' && command?.action !== 'INSERTMOB') return;

    this.fromParent.next({ demo: true });
    const { theString = '', formSelector = '', inputIndex = 0 } = command.data;
    const fields =
      command.action === 'INSERT'
        ? textFields(formSelector)
        : [...document.querySelectorAll<HTMLInputElement>(phone)];
    const field = fields.filter((one) => one.offsetParent)[inputIndex];
    if (!field) return;

    field.value = theString;
    field.focus();
    field.dispatchEvent(new Event('input', { bubbles: true }));
    field.blur();
  }
}

interface Command {
  action: string;
  data: {
    theString?: string;
    theForm?: string;
    theControl?: string;
    formSelector?: string;
    inputIndex?: number;
  };
}

function parse(text: string): Command | undefined {
  try {
    const command = JSON.parse(text) as Partial<Command> | null;
    return command?.action && command.data ? (command as Command) : undefined;
  } catch {
    return undefined;
  }
}

const phone = 'app-phone-input input';

/** The text fields of the form with this class. Phone numbers are filled in with a separate message. */
function textFields(formSelector: string): HTMLInputElement[] {
  if (!/^\.[\w-]+$/.test(formSelector)) return [];
  const fields = document.querySelectorAll<HTMLInputElement>(`form${formSelector} input`);
  return [...fields].filter((field) => /^(text|email)$/.test(field.type) && !field.matches(phone));
}
