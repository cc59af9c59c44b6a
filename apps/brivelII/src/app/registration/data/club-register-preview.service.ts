import { DestroyRef, inject, Service } from '@angular/core';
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
@Service()
export class ClubRegisterPreviewService {
  private readonly account = inject(UserAccountService);
  private readonly router = inject(Router);

  /** The current step, as reported by the page. */
  readonly regEventBehaviour = new BehaviorSubject('');
  readonly fromParent = new BehaviorSubject<ParentMessage | undefined>(undefined);

  constructor() {
    const isInFrame = window.self !== window.top;
    if (!isInFrame || !Environment.registrationPreview.parentOrigin) return;

    const subscriptions = this.init();
    inject(DestroyRef).onDestroy(() => subscriptions.forEach((subscription) => subscription.unsubscribe()));
  }

  /** Connects this page with the administrator's page around it. */
  private init(): Subscription[] {
    // The preview uses the administrator's browser, so it must not store anything there.
    this.account.loggedInUsingAssume = true;
    const navigations = this.router.events
      .pipe(filter((event) => event instanceof NavigationEnd))
      .subscribe(() => this.sendToParentPage(`CHILD:${this.router.url}`));
    const messages = fromEvent<MessageEvent>(window, 'message').subscribe((event) =>
      this.eventHandler(event),
    );
    this.sendToParentPage(`CHILDREADY:${this.router.url}`);
    const steps = this.regEventBehaviour
      .pipe(filter(Boolean))
      .subscribe((step) => this.sendToParentPage(`CHILD:${step}`));
    return [navigations, messages, steps];
  }

  private sendToParentPage(text: string): void {
    window.parent.postMessage(text, Environment.registrationPreview.parentOrigin);
  }

  private eventHandler({ data, origin, source }: MessageEvent): void {
    const isAcceptedOrigin = Environment.registrationPreview.acceptedOrigins.includes(origin);
    const isFromParentPage = source === window.parent && isAcceptedOrigin;
    if (!isFromParentPage || typeof data !== 'string') return;

    const isCommand = data.includes('{"action') && !data.includes('REGPREVIEW');
    const command = isCommand ? parseCommand(data) : undefined;
    if (command?.action === 'PARENTWRITE') {
      this.fromParent.next(command.data);
    } else if (command?.action === 'INSERT' || command?.action === 'INSERTMOB') {
      this.fromParent.next({ demo: true });
      fillInField(command);
    }
  }
}

/** A message that changes the contents of the page. "INSERTMOB" fills in a phone number, and "INSERT" other fields. */
interface PreviewCommand {
  action: string;
  data: {
    theString?: string;
    theForm?: string;
    theControl?: string;
    formSelector?: string;
    inputIndex?: number;
  };
}

/** Types sample data into a field, in the same way as a person would. */
function fillInField({ action, data }: PreviewCommand): void {
  const { theString = '', formSelector = '', inputIndex = 0 } = data;
  const fields =
    action === 'INSERT'
      ? findTextFields(formSelector)
      : [...document.querySelectorAll<HTMLInputElement>(PHONE_INPUT_SELECTOR)];
  const visibleFields = fields.filter((input) => input.offsetParent);
  const field = visibleFields[inputIndex];
  if (!field) return;

  field.value = theString;
  field.focus();
  field.dispatchEvent(new Event('input', { bubbles: true }));
  field.blur();
}

function parseCommand(text: string): PreviewCommand | undefined {
  try {
    const command = JSON.parse(text) as Partial<PreviewCommand> | null;
    return command?.action && command.data ? (command as PreviewCommand) : undefined;
  } catch {
    return undefined;
  }
}

const PHONE_INPUT_SELECTOR = 'app-phone-input input';

/** The text fields of the form with this class. Phone numbers are filled in with a separate message. */
function findTextFields(formSelector: string): HTMLInputElement[] {
  const isClassSelector = /^\.[\w-]+$/.test(formSelector);
  if (!isClassSelector) return [];

  const fields = document.querySelectorAll<HTMLInputElement>(`form${formSelector} input`);
  return [...fields].filter((field) => {
    const isTextField = field.type === 'text' || field.type === 'email';
    return isTextField && !field.matches(PHONE_INPUT_SELECTOR);
  });
}
