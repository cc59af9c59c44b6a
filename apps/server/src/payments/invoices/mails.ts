import { Environment } from '@common/environment';
import type { TemplateMail } from '@common/wire/payments/invoices';
import { managesSomething } from '../../events/events';
import { insist, type Session } from '../../handlers';
import { mayAsk } from './rights';

/** What the mail service's templates make of their fields. */
const templates: Record<string, { subject: string; lines: string[] }> = {
  [Environment.receiptTemplate]: {
    subject: 'Your receipt',
    lines: ['reference', 'product', 'invoice_date', 'invoice_amount', 'paymentMethod'],
  },
  [Environment.registrationLinkTemplate]: {
    subject: 'Your registration form',
    lines: ['note', 'theLink'],
  },
  [Environment.paymentOverdueTemplate]: {
    subject: 'A payment is due',
    lines: ['note', 'theLink'],
  },
};

export const isTemplateMail = (mail: { templateId: string }): mail is TemplateMail =>
  Object.hasOwn(templates, mail.templateId);

/** Only to the club's people, and only what the templates say: it comes with the club's name on it. */
export function sendTemplate(mail: TemplateMail, session: Session): object {
  const { templateId, name, dataMap } = mail;
  const { world, club, clubRecord, treasurer, userId } = session;
  const template = templates[templateId];
  insist(template, 'There is no such mail');
  const email = mail.email || addressOf(mail.targetUserAccountId ?? 0, session);
  const address = email.trim().toLowerCase();
  const reader = world
    .members(club)
    .find(({ userAccountId }) => world.accounts.get(userAccountId)?.email.toLowerCase() === address);
  insist(reader, 'This is nobody of the club');
  const mayWrite = treasurer || managesSomething(session) || reader.userAccountId === userId;
  insist(mayWrite, 'Only those who collect the club’s money can do this');
  const lines = template.lines.map((field) => String(dataMap[field] ?? '').replaceAll(',<br/>', ', '));
  world.outbox.mail(email, `${clubRecord.title}: ${template.subject}`, [name, ...lines].join('\n\n'));
  return {};
}

/** A member's own, or that of who answers for them. */
function addressOf(userAccountId: number, session: Session): string {
  const { world, club } = session;
  const member = world.membership(club, userAccountId);
  insist(member && mayAsk(session, userAccountId), 'This is nobody of the club');
  const readers = [userAccountId, ...member.guardianIds];
  const email = readers.map((id) => world.accounts.get(id)?.email).find(Boolean);
  insist(email, 'No email linked to account');
  return email;
}
