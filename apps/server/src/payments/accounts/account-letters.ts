import { fullName } from '@common/members';
import { administratorIdsOf, paymentManagerIdsOf } from '../../contacts/administrators';
import type { Session } from '../../handlers';
import { type LetterTemplate, type RecipientDetails, safeName, sendLetter } from '../../letters';

/** What an officer has done with one of the accounts that receive the club’s money. */
export interface AccountChange {
  kind: 'cards' | 'debits';
  action: 'connected' | 'removed' | 'preferred';
  /** The email address of the account. */
  account: string;
  /** The email address of the account that gets the money from now on. Empty if the club has no other. */
  replacement?: string;
}

interface AccountLetter extends RecipientDetails, AccountChange {
  /** The name of the officer who made the change. */
  officer: string;
  link: string;
}

const accountLetter: LetterTemplate<AccountLetter> = {
  en: ({ club, name, officer, kind, action, account, replacement, link }) => {
    const payments = kind === 'cards' ? 'card payments' : 'direct debits';
    const changes = {
      connected: `${officer} has connected the account ${account}. The club’s ${payments} can now go there.`,
      removed: replacement
        ? `${officer} has removed the account ${account}. The club’s ${payments} now go to ${replacement}.`
        : `${officer} has removed the account ${account}. The club can’t take any ${payments} now.`,
      preferred: `${officer} has chosen the account ${account} for new ${payments}.`,
    };
    return {
      subject: `${club}: A change to where the club’s money goes`,
      text: [
        `Hello ${name},`,
        changes[action],
        `Everybody who looks after the club’s money gets this email. If you didn’t expect this change, please talk to ${officer} and the committee, and check the accounts: ${link}`,
      ].join('\n\n'),
    };
  },
  es: ({ club, name, officer, kind, action, account, replacement, link }) => {
    const payments = kind === 'cards' ? 'los pagos con tarjeta' : 'las domiciliaciones';
    const changes = {
      connected: `${officer} ha conectado la cuenta ${account}. Desde ahora, ${payments} del club pueden llegar allí.`,
      removed: replacement
        ? `${officer} ha quitado la cuenta ${account}. Desde ahora, ${payments} del club llegan a ${replacement}.`
        : `${officer} ha quitado la cuenta ${account}. El club ya no puede recibir ${payments}.`,
      preferred: `${officer} ha elegido la cuenta ${account} para ${payments} a partir de ahora.`,
    };
    return {
      subject: `${club}: Cambio en la cuenta que recibe el dinero del club`,
      text: [
        `Hola, ${name}:`,
        changes[action],
        `Reciben este correo todas las personas que llevan el dinero del club. Si no esperabas este cambio, habla con ${officer} y con la junta, y revisa las cuentas: ${link}`,
      ].join('\n\n'),
    };
  },
};

/**
 * Tells everybody who manages the club’s money that somebody has changed where it goes. If only the officer who did it
 * manages the money, the other administrators are told.
 */
export function announceAccountChange(change: AccountChange, session: Session): void {
  const { world, club, userId } = session;
  const paymentManagerIds = paymentManagerIdsOf(session);
  const isManagedByOthers = paymentManagerIds.some((id) => id !== userId);
  const readerIds = isManagedByOthers
    ? paymentManagerIds
    : [...paymentManagerIds, ...administratorIdsOf(session)];
  const officer = safeName(fullName(world.personIn(club, userId) ?? {}));
  const link = `${world.origin}/app/manage/accounts/manage`;
  // The club is the sender. Otherwise, the officer could first use up the number of letters that one person may send.
  const sender = { world, club, userId: 0 };
  sendLetter(sender, readerIds, accountLetter, { ...change, officer, link }, { allowsTextMessages: true });
}
