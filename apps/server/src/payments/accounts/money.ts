import { languageOf } from '@common/site-pages';
import type { AccountsMethods } from '@common/wire/payments/accounts';
import { allow, File, type Handlers, insist, type Paths, type Session } from '../../handlers';
import { asName, type Letter, writeToAddress } from '../../letters';
import type { World } from '../../world';
import { outsidePage } from '../checkout/outside-page';
import { ledgerOf } from '../invoices/ledger';
import { clubAccountsOf } from './club-accounts';
import { mandatesOf } from './mandates';

const accountLetter: Letter<{ club: string; link: string }> = {
  en: ({ club, link }) => ({
    subject: `Card payments for ${club}`,
    text: `Connect your account: ${link}`,
  }),
  es: ({ club, link }) => ({
    subject: `Pagos con tarjeta para ${club}`,
    text: `Conecta tu cuenta: ${link}`,
  }),
};

const accounts = (session: Session) => {
  insist(session.treasurer, 'Only treasurers may do this');
  return clubAccountsOf(session.world).of(session.club);
};

/** The accounts of clubs, and the mandates of their members. */
export const moneyHandlers: Handlers<AccountsMethods> = {
  getClubConnectedAccounts: (_, session) => ({ stripeConnectedAccounts: accounts(session).cards }),

  deleteStripeConnectedAccount: (wish, session) => {
    const { cards } = accounts(session);
    const { stripeConnectedAccountId: id, replacementStripeConnectedAccountId: next } = wish;
    const live = cards.filter(({ deletedTimestamp }) => deletedTimestamp === -1);
    const account = live.find((one) => one.stripeConnectedAccountId === id);
    insist(account, 'There is no such account');
    insistReplacement(
      live.map((one) => one.stripeConnectedAccountId),
      id,
      next,
    );
    account.deletedTimestamp = Date.now();
    replace(session, 'stripeConnectedAccountId', id, next);
    return {};
  },

  sendConnectEmail: ({ stripeEmail }, session) => {
    accounts(session);
    const { world, clubRecord } = session;
    insist(/^\S+@\S+\.\S+$/.test(stripeEmail), 'Please enter an e-mail address');
    const name = clubAccountsOf(world).invitations.make(session, { kind: 'cards', email: stripeEmail });
    const url = `/outside/accounts/${name}`;
    const about = { club: asName(clubRecord.title), link: world.origin + url };
    const isSent = writeToAddress(session, stripeEmail, languageOf(clubRecord), accountLetter, about);
    insist(isSent, 'This address had several letters today. Please try again tomorrow.');
    return { url };
  },

  goCardlessAccounts: (_, session) => ({ goCardlessAccounts: accounts(session).debits }),
  verificationStatus: ({ goCardlessAccountId: id }, session) => {
    const account = debitAccount(session, id);
    account.lastChecked = Date.now();
    const { verificationStatus, verificationRecorded } = account;
    return { goCardlessAccountId: id, verificationStatus, verificationRecorded };
  },
  deleteGoCardlessAccount: ({ goCardlessAccountId: id, replacementId }, session) => {
    const goCardlessAccount = debitAccount(session, id);
    const live = accounts(session).debits.filter(({ deleted }) => deleted < 1);
    insistReplacement(
      live.map((one) => one.goCardlessAccountId),
      id,
      replacementId,
    );
    Object.assign(goCardlessAccount, { deleted: Date.now(), active: false });
    replace(session, 'goCardlessAccountId', id, replacementId);
    return { goCardlessAccount };
  },
  defaultGoCardlessAccount: ({ goCardlessAccountId }, session) => {
    debitAccount(session, goCardlessAccountId);
    const { clubRecord } = session;
    Object.assign(clubRecord, { goCardlessAccountId, lastEditedTimestamp: Date.now() });
    return { dravoVoucher: clubRecord };
  },
  oauthUrl: (_, session) => {
    accounts(session);
    const { world, user } = session;
    const name = clubAccountsOf(world).invitations.make(session, { kind: 'debits', email: user.email });
    return { oauthUrl: `/outside/accounts/${name}` };
  },

  usersMandates: allow('waiting', ({ targetUserAccountId: target }, session) => {
    const { world, club, userId, pass, treasurer } = session;
    const member = world.membership(club, target);
    insist(member && (treasurer || session.speaksFor(target)), 'You may not see this');
    const isKnown = !pass && (target === userId || !member.entered);
    return { goCardlessMandates: isKnown ? mandatesOf(world).of(target) : [] };
  }),
  mandateUrl: allow('waiting', ({ title, goCardlessAccountId }, { world, club, userId }) => {
    const { debits } = clubAccountsOf(world).of(club);
    const isThere = debits.some((one) => one.goCardlessAccountId === goCardlessAccountId && one.deleted < 1);
    insist(isThere, 'The club takes no direct debits');
    return { mandateUrl: `/outside/mandates/${mandatesOf(world).begin(userId, title.trim())}` };
  }),
  deleteGoCardlessMandate: allow('waiting', ({ goCardlessMandateId }, { world, userId, pass }) => {
    insist(!pass, 'Please sign in to change this');
    return { goCardlessMandate: mandatesOf(world).cancel(userId, goCardlessMandateId) };
  }),
};

/** The providers' pages, on which clubs and members agree. */
export const moneyPaths = (world: World): Paths => {
  const page = (title: string, text: string, answers?: Record<string, string>) =>
    new File('text/html', outsidePage(title, text, answers));
  const done = () => page('Thank you', 'You can go back to the app.');
  return {
    'GET /outside/accounts/': ({ rest }) => {
      const { session, email } = clubAccountsOf(world).invitations.find(rest);
      const { title } = session.clubRecord;
      return page('Connect your account', `${title} will be paid to the account of ${email}.`, {
        yes: 'Connect',
      });
    },
    'POST /outside/accounts/': ({ rest }) => {
      clubAccountsOf(world).accept(rest);
      return done();
    },
    'GET /outside/mandates/': ({ rest }) => {
      const { title } = mandatesOf(world).asked(rest);
      return page('Direct debit', `Your club may take what you owe from your bank account “${title}”.`, {
        yes: 'Agree',
      });
    },
    'POST /outside/mandates/': ({ rest }) => {
      mandatesOf(world).complete(rest);
      return done();
    },
  };
};

function debitAccount(session: Session, id: number) {
  const account = accounts(session).debits.find((one) => one.goCardlessAccountId === id && one.deleted < 1);
  insist(account, 'There is no such account');
  return account;
}

/** Only the last account may go without another in its place. */
function insistReplacement(live: number[], id: number, next: number): void {
  const others = live.filter((one) => one !== id);
  insist(others.length ? others.includes(next) : next === 0, 'Another account has to take its place');
}

function replace(
  { world, club, clubRecord }: Session,
  field: 'stripeConnectedAccountId' | 'goCardlessAccountId',
  id: number,
  next: number,
): void {
  const ledger = ledgerOf(world)(club);
  for (const invoice of ledger.live((one) => one.paidTimestamp === -1 && one[field] === id)) {
    ledger.note(invoice.stripeInvoiceId, { [field]: next });
  }
  if (clubRecord[field] === id) clubRecord[field] = next;
  clubRecord.lastEditedTimestamp = Date.now();
}
