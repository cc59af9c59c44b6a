/*
 * Builds the payment-related emails that a club sends: requests, donation appeals, reminders,
 * receipts, refund notices, reports on officers' own invoices and registration form links. Each
 * exported letter holds one function for English and one for Spanish, and each function turns a
 * plain data object into a subject and a text. The functions keep no state and fetch nothing;
 * amounts and dates arrive as finished strings and go into the sentences as they are. Optional
 * parts become empty strings, which joinParagraphs drops before it puts a blank line between the
 * rest. Wording shared by several letters, such as how to pay, comes from small helpers that
 * return one ready paragraph or block.
 */
import type { Invoice } from '@common/wire/payments/invoices';
import { type LetterTemplate, personalLinkNote, type RecipientDetails } from '../../letters';

/** How the reader can pay, and whom they can ask about it. Some clubs and products don’t accept payments in the app. */
interface Payable {
  /**
   * Picks the wording around the link. If false, the link is still sent, but as the place to see
   * the details and not as the place to pay.
   */
  canPayInApp: boolean;
  link: string;
  /** The full name of the person who asks for the payment. Empty if the app does this by itself. */
  requestedBy: string;
}

/**
 * Closing paragraphs for the letters that ask for money. The result is itself joined with blank
 * lines, so a caller can add it as one entry to its own list and the text still reads as separate
 * paragraphs. An empty requestedBy makes the && expression an empty string, so the sentence about
 * the sender disappears. The functions use joinParagraphs, which is declared further down; this
 * works because they run when a letter is built, after the module has loaded.
 */
const paymentInstructions = {
  en: ({ canPayInApp, link, requestedBy }: Payable) =>
    joinParagraphs([
      canPayInApp
        ? `Pay here: ${link}`
        : `Please pay the club directly. You can see the details in the app: ${link}`,
      requestedBy &&
        `This email is from ${requestedBy}. If you have any questions about it, please ask them.`,
    ]),
  es: ({ canPayInApp, link, requestedBy }: Payable) =>
    joinParagraphs([
      canPayInApp
        ? `Paga aquí: ${link}`
        : `Págalo directamente al club. Tienes los detalles en la app: ${link}`,
      requestedBy && `Te lo envía ${requestedBy}. Si tienes alguna duda, pregúntale.`,
    ]),
};

/**
 * Shared by the ordinary payment request and the donation request. Passing the whole object to
 * paymentInstructions works because it also extends Payable.
 */
interface PaymentRequest extends RecipientDetails, Payable {
  title: string;
  /** If this request replaces an earlier one, the name of the earlier product. Otherwise, an empty text. */
  replacedTitle: string;
  /** The full name of the person who was asked to pay. */
  payer: string;
  /** More information, such as the event or the reason for a fine. */
  details: string[];
  /**
   * Already formatted, like the other amounts here. Nothing checks that firstAmount and
   * instalmentCount fit this total, so the caller has to keep the three consistent.
   */
  total: string;
  firstAmount: string;
  /**
   * A value of 1 or less gives the wording for a single payment, in which firstAmount isn't
   * mentioned.
   */
  instalmentCount: number;
  /** The day on which the first instalment is due. */
  dueDate: string;
}

/**
 * Unlike the other letters, this one has no greeting and starts with what has to be paid. With a
 * total of £120, a firstAmount of £40 and an instalmentCount of 3, the English text says “£120 in
 * 3 instalments. The first one, £40, is due on” and the date. With a count of 1, it says “£120,
 * due on” and the date.
 */
export const paymentRequestLetter: LetterTemplate<PaymentRequest> = {
  en: (request) => {
    const { club, title, replacedTitle, payer, isForReader, details } = request;
    const { total, firstAmount, instalmentCount, dueDate } = request;
    // The order here is the order in the email. Entries that don't apply are empty strings rather
    // than undefined, because joinParagraphs takes strings and filters out the empty ones. Each
    // item of details becomes a paragraph of its own, and an empty array adds nothing.
    const paragraphs = [
      isForReader ? title : `${title}, for ${payer}`,
      replacedTitle ? `This replaces “${replacedTitle}”.` : '',
      ...details,
      instalmentCount > 1
        ? `${total} in ${instalmentCount} instalments. The first one, ${firstAmount}, is due on ${dueDate}.`
        : `${total}, due on ${dueDate}.`,
      paymentInstructions.en(request),
    ];
    return { subject: `${club}: ${title}`, text: joinParagraphs(paragraphs) };
  },
  // Mirrors the English function paragraph by paragraph. A change to the conditions or the order
  // in one language has to be repeated in the other, as the compiler doesn't compare them.
  es: (request) => {
    const { club, title, replacedTitle, payer, isForReader, details } = request;
    const { total, firstAmount, instalmentCount, dueDate } = request;
    const paragraphs = [
      isForReader ? title : `${title}, para ${payer}`,
      replacedTitle ? `Sustituye a «${replacedTitle}».` : '',
      ...details,
      instalmentCount > 1
        ? `${total} en ${instalmentCount} plazos. El primero, de ${firstAmount}, vence el ${dueDate}.`
        : `${total}, vence el ${dueDate}.`,
      paymentInstructions.es(request),
    ];
    return { subject: `${club}: ${title}`, text: joinParagraphs(paragraphs) };
  },
};

/** Asks somebody for a donation that they haven’t promised. */
export const donationRequestLetter: LetterTemplate<PaymentRequest> = {
  // Takes the same data as a payment request, but leaves out firstAmount and dueDate, so that the
  // text names no deadline for something voluntary. The payer is named only if the letter is for
  // somebody other than the reader.
  en: (request) => {
    const { club, name, title, replacedTitle, payer, isForReader, details, total, instalmentCount } = request;
    // Goes into the middle of the question, so it must stay a phrase without a full stop: “£30 in
    // 3 instalments” or just “£30”.
    const amount = instalmentCount > 1 ? `${total} in ${instalmentCount} instalments` : total;
    const paragraphs = [
      `Hello ${name},`,
      `Would you like to give ${amount} for “${title}”${isForReader ? '' : ` on behalf of ${payer}`}?`,
      replacedTitle ? `This replaces “${replacedTitle}”.` : '',
      ...details,
      'This is voluntary. If you’d rather not, you don’t have to do anything.',
      paymentInstructions.en(request),
    ];
    return { subject: `${club}: ${title}`, text: joinParagraphs(paragraphs) };
  },
  es: (request) => {
    const { club, name, title, replacedTitle, payer, isForReader, details, total, instalmentCount } = request;
    const amount = instalmentCount > 1 ? `${total} en ${instalmentCount} plazos` : total;
    const paragraphs = [
      `Hola, ${name}:`,
      `¿Quieres donar ${amount} para «${title}»${isForReader ? '' : ` en nombre de ${payer}`}?`,
      replacedTitle ? `Sustituye a «${replacedTitle}».` : '',
      ...details,
      'Es voluntario. Si prefieres no hacerlo, no tienes que hacer nada.',
      paymentInstructions.es(request),
    ];
    return { subject: `${club}: ${title}`, text: joinParagraphs(paragraphs) };
  },
};

/** Joins the paragraphs of a letter, and leaves out empty ones. */
const joinParagraphs = (paragraphs: readonly string[]) => paragraphs.filter(Boolean).join('\n\n');

interface PaymentReminder extends RecipientDetails, Payable {
  payer: string;
  /**
   * One line per invoice in the reminder, in the order of the array. An empty array would leave
   * the introduction with no list below it.
   */
  invoices: { title: string; amount: string; dueDate: string }[];
  /** The sum, if there are several invoices. */
  total?: string;
}

/**
 * The invoices are joined with single line breaks, so they form one block under the introduction,
 * while joinParagraphs separates that block from the rest with blank lines. The total is shown
 * whenever it is set; the number of invoices isn't checked here, so the caller must leave it out
 * for a single invoice.
 */
export const paymentReminderLetter: LetterTemplate<PaymentReminder> = {
  en: (reminder) => {
    const { club, name, payer, isForReader, invoices, total } = reminder;
    const paragraphs = [
      `Hello ${name},`,
      isForReader ? 'You still have to pay:' : `You still have to pay for ${payer}:`,
      invoices.map(({ title, amount, dueDate }) => `${title}: ${amount}, due on ${dueDate}`).join('\n'),
      total ? `${total} in total.` : '',
      paymentInstructions.en(reminder),
    ];
    return { subject: `${club}: A payment is due`, text: joinParagraphs(paragraphs) };
  },
  es: (reminder) => {
    const { club, name, payer, isForReader, invoices, total } = reminder;
    const paragraphs = [
      `Hola, ${name}:`,
      isForReader ? 'Tienes pendiente de pago:' : `Tienes pendiente de pago, para ${payer}:`,
      invoices.map(({ title, amount, dueDate }) => `${title}: ${amount}, vence el ${dueDate}`).join('\n'),
      total ? `${total} en total.` : '',
      paymentInstructions.es(reminder),
    ];
    return { subject: `${club}: Hay un pago pendiente`, text: joinParagraphs(paragraphs) };
  },
};

/**
 * The payer is the person whose payment was removed, who can differ from the reader whom the
 * letter greets by name.
 */
interface RemovedPayment extends RecipientDetails {
  payer: string;
  title: string;
  amount: string;
}

/** Asks a member whether they have got back a payment that a treasurer has removed from the club’s books. */
export const removedPaymentLetter: LetterTemplate<RemovedPayment> = {
  // The empty string for isForReader sits inside a sentence here, not in the list of paragraphs.
  // It just removes “, for” and the payer's name, and the full stop after it still closes the
  // sentence.
  en: ({ club, name, payer, isForReader, title, amount }) => ({
    subject: `${club}: Have you got your ${amount} back?`,
    text: joinParagraphs([
      `Hello ${name},`,
      `${club} had recorded that you paid ${amount} for “${title}”${isForReader ? '' : `, for ${payer}`}. It has now removed this payment.`,
      'If you did pay, you should have got the money back. If you haven’t, please tell one of the club’s administrators.',
    ]),
  }),
  es: ({ club, name, payer, isForReader, title, amount }) => ({
    subject: `${club}: ¿Te han devuelto ${amount}?`,
    text: joinParagraphs([
      `Hola, ${name}:`,
      `En ${club} constaba que habías pagado ${amount} por «${title}»${isForReader ? '' : `, para ${payer}`}. El club ha quitado ese pago.`,
      'Si lo habías pagado, tendrían que haberte devuelto el dinero. Si no es así, avisa a uno de los administradores del club.',
    ]),
  }),
};

/**
 * Adds the two people involved to the data of a removed payment. They can be different people, so
 * the letter names each one next to what they did.
 */
interface UndonePayment extends RemovedPayment {
  /** The person who had recorded the payment. */
  collector: string;
  /** The person who has marked it as not paid. */
  undoneBy: string;
}

/**
 * Tells a member that a payment no longer counts. If they did pay, this letter is the only proof of it, because the
 * payment disappears from their history.
 */
export const undonePaymentLetter: LetterTemplate<UndonePayment> = {
  // Names the collector and the amount so that the reader can show the email as evidence of what
  // was recorded. The request not to pay again matters because the invoice is due once more.
  en: ({ club, name, payer, isForReader, title, amount, collector, undoneBy }) => ({
    subject: `${club}: Did you pay ${amount}?`,
    text: joinParagraphs([
      `Hello ${name},`,
      `${collector} had recorded that you paid ${amount} for “${title}”${isForReader ? '' : `, for ${payer}`}. ${undoneBy} has now marked it as not paid, so it’s due again.`,
      'If you did pay, please don’t pay again. Show this email to one of the club’s administrators.',
    ]),
  }),
  es: ({ club, name, payer, isForReader, title, amount, collector, undoneBy }) => ({
    subject: `${club}: ¿Has pagado ${amount}?`,
    text: joinParagraphs([
      `Hola, ${name}:`,
      `${collector} había anotado que pagaste ${amount} por «${title}»${isForReader ? '' : `, para ${payer}`}. Ahora ${undoneBy} lo ha marcado como no pagado, así que vuelve a estar pendiente.`,
      'Si ya lo habías pagado, no lo pagues otra vez. Enseña este correo a uno de los administradores del club.',
    ]),
  }),
};

/** What an officer has done with an invoice of their own family. */
export interface OwnFamilyChange {
  /** CASH, POS and BACS mean that the officer has marked it as paid in this way. */
  kind:
    'reduced' | 'deleted' | 'waived' | 'moved' | 'credit' | 'assigned' | 'ownPrice' | 'CASH' | 'POS' | 'BACS';
  /**
   * Together with payer and reference, this identifies the invoice at the start of its line in the
   * report.
   */
  title: string;
  reference: string;
  payer: string;
  /**
   * Used by the kinds from reduced to ownPrice. The three payment kinds show newAmount instead,
   * and reduced shows both.
   */
  amount: string;
  newAmount: string;
}

interface OwnFamilyReport extends RecipientDetails {
  officer: string;
  changes: OwnFamilyChange[];
}

/**
 * The end of each line in the report, by language and kind of change. The satisfies clause gives
 * the functions their parameter types and makes the build fail if a language lacks a text for any
 * kind, so a new kind needs both an English and a Spanish entry. It also keeps en and es as known
 * keys, which lets listOwnFamilyChanges look up a language without a check for undefined.
 */
const ownFamilyChangeTexts = {
  en: {
    reduced: ({ amount, newAmount }) => `${amount}, changed to ${newAmount}`,
    deleted: ({ amount }) => `${amount}, deleted`,
    waived: ({ amount }) => `${amount}, doesn’t have to be paid any more`,
    moved: ({ amount }) => `${amount}, paid with money from another invoice`,
    credit: ({ amount }) => `a new credit of ${amount}`,
    assigned: ({ amount }) => `${amount}, a price that only treasurers can give`,
    ownPrice: ({ amount }) => `${amount}, after reducing the price`,
    // The keys for payments show newAmount, so an invoice reduced from £80 to £60 and then marked
    // as paid in cash would read “£60, marked as paid in cash” if newAmount is £60.
    CASH: ({ newAmount }) => `${newAmount}, marked as paid in cash`,
    POS: ({ newAmount }) => `${newAmount}, marked as paid at a card terminal`,
    BACS: ({ newAmount }) => `${newAmount}, marked as paid by bank transfer`,
  },
  es: {
    reduced: ({ amount, newAmount }) => `${amount}, cambiado a ${newAmount}`,
    deleted: ({ amount }) => `${amount}, eliminado`,
    waived: ({ amount }) => `${amount}, ya no hay que pagarlo`,
    moved: ({ amount }) => `${amount}, pagado con dinero de otra factura`,
    credit: ({ amount }) => `un nuevo abono de ${amount}`,
    assigned: ({ amount }) => `${amount}, un precio que solo puede dar tesorería`,
    ownPrice: ({ amount }) => `${amount}, después de rebajar el precio`,
    CASH: ({ newAmount }) => `${newAmount}, marcado como pagado en efectivo`,
    POS: ({ newAmount }) => `${newAmount}, marcado como pagado con datáfono`,
    BACS: ({ newAmount }) => `${newAmount}, marcado como pagado por transferencia`,
  },
} satisfies Record<string, Record<OwnFamilyChange['kind'], (change: OwnFamilyChange) => string>>;

/**
 * Writes one line per change, in the given order and without merging several changes to the same
 * invoice. A reduction from £80 to £60 gives a line such as “Ana, Summer camp (R7): £80, changed
 * to £60”. The lines have single breaks between them, so they stay together as one paragraph of
 * the letter.
 */
function listOwnFamilyChanges(changes: readonly OwnFamilyChange[], language: 'en' | 'es'): string {
  const texts = ownFamilyChangeTexts[language];
  return changes
    .map((change) => `${change.payer}, ${change.title} (${change.reference}): ${texts[change.kind](change)}`)
    .join('\n');
}

/** Tells the others who manage the club’s money what an officer has done for themselves or their family. */
export const ownFamilyLetter: LetterTemplate<OwnFamilyReport> = {
  // Two people appear here: name is the reader, who is greeted, and officer is the person who made
  // the changes. The officer's name is repeated at the end so that the reader knows whom to ask.
  en: ({ club, name, officer, changes }) => ({
    subject: `${club}: ${officer} has changed what their own family pays`,
    text: joinParagraphs([
      `Hello ${name},`,
      `${officer} has changed what they or their family have to pay:`,
      listOwnFamilyChanges(changes, 'en'),
      `Everybody else who manages the club’s money gets this email. If you didn’t expect it, please ask ${officer} about it.`,
    ]),
  }),
  es: ({ club, name, officer, changes }) => ({
    subject: `${club}: ${officer} ha cambiado lo que paga su propia familia`,
    text: joinParagraphs([
      `Hola, ${name}:`,
      `${officer} ha cambiado lo que tiene que pagar su familia:`,
      listOwnFamilyChanges(changes, 'es'),
      `Reciben este correo las demás personas que llevan el dinero del club. Si no lo esperabas, habla con ${officer}.`,
    ]),
  }),
};

interface NeededRefund extends RecipientDetails {
  /** The name of the person whom the club hasn’t accepted. */
  member: string;
  /**
   * Invoices that have already been paid. The reference is printed in brackets after the amount,
   * so that the treasurer can find the payment to refund.
   */
  invoices: { title: string; amount: string; reference: string }[];
  total: string;
}

/** Asks treasurers to refund somebody who has paid, but wasn’t accepted into the club. */
export const refundNeededLetter: LetterTemplate<NeededRefund> = {
  // The reader is the treasurer in name, not the person in member. The total appears only in the
  // subject, while the text lists the single amounts.
  en: ({ club, name, member, invoices, total }) => ({
    subject: `${club}: ${member} isn’t joining, but ${total} has been paid`,
    text: joinParagraphs([
      `Hello ${name},`,
      `${member} isn’t joining the club, but this has already been paid:`,
      listInvoices(invoices),
      'Please refund the money, unless you’ve agreed something else.',
    ]),
  }),
  es: ({ club, name, member, invoices, total }) => ({
    subject: `${club}: ${member} no entra en el club, pero ya se han pagado ${total}`,
    text: joinParagraphs([
      `Hola, ${name}:`,
      `${member} no entra en el club, pero esto ya se ha pagado:`,
      listInvoices(invoices),
      'Devuelve el dinero, si no habéis acordado otra cosa.',
    ]),
  }),
};

/**
 * Gives one line per invoice, such as “Membership: £50 (R7)”. It has no words to translate, so
 * both languages share it.
 */
const listInvoices = (invoices: NeededRefund['invoices']) =>
  invoices.map(({ title, amount, reference }) => `${title}: ${amount} (${reference})`).join('\n');

/**
 * Strips null and undefined from the type of the invoice field, so that the table below needs
 * texts only for real payment types. Receipt adds null again for payments of unknown type.
 */
type PaymentType = NonNullable<Invoice['paymentType']>;

/**
 * These phrases follow the date and a comma in the receipt, so they start in lower case and have
 * no full stop. As the Record covers the whole PaymentType, a type added to Invoice stops the
 * build until it has a text in both languages.
 */
const paymentTypeTexts: Record<'en' | 'es', Record<PaymentType, string>> = {
  en: {
    STRIPE: 'by card',
    GOCARDLESS: 'by direct debit',
    CASH: 'in cash',
    BACS: 'by bank transfer',
    POS: 'by card at the club',
    CREDIT: 'with a credit',
  },
  es: {
    STRIPE: 'con tarjeta',
    GOCARDLESS: 'por domiciliación',
    CASH: 'en efectivo',
    BACS: 'por transferencia',
    POS: 'con tarjeta en el club',
    CREDIT: 'con un abono',
  },
};

interface Receipt extends RecipientDetails {
  payer: string;
  reference: string;
  title: string;
  amount: string;
  /** The day of the payment. Empty if the invoice isn’t paid. */
  paidOn: string;
  /**
   * If null, the receipt gives the date without saying how the money was paid.
   */
  paymentType: PaymentType | null;
}

/**
 * paidOn decides whether the receipt says that the invoice is paid; paymentType only adds to that
 * sentence. With a date of 3 May and CASH, the English text reads “Paid on 3 May, in cash. Thank
 * you!”, and with null it reads “Paid on 3 May. Thank you!”. If paidOn is empty, the payment type
 * is ignored and the text says “Not paid yet.”
 */
export const receiptLetter: LetterTemplate<Receipt> = {
  en: ({ club, name, payer, isForReader, reference, title, amount, paidOn, paymentType }) => {
    const titleWithPayer = isForReader ? title : `${title}, for ${payer}`;
    // Brings its own comma and space, so that nothing is left over in the sentence when there is
    // no payment type.
    const howPaid = paymentType ? `, ${paymentTypeTexts.en[paymentType]}` : '';
    return {
      subject: `${club}: Your receipt`,
      text: joinParagraphs([
        `Hello ${name},`,
        [titleWithPayer, amount, `Reference: ${reference}`].join('\n'),
        paidOn ? `Paid on ${paidOn}${howPaid}. Thank you!` : 'Not paid yet.',
      ]),
    };
  },
  es: ({ club, name, payer, isForReader, reference, title, amount, paidOn, paymentType }) => {
    const titleWithPayer = isForReader ? title : `${title}, para ${payer}`;
    const howPaid = paymentType ? `, ${paymentTypeTexts.es[paymentType]}` : '';
    return {
      subject: `${club}: Tu recibo`,
      text: joinParagraphs([
        `Hola, ${name}:`,
        [titleWithPayer, amount, `Referencia: ${reference}`].join('\n'),
        paidOn ? `Pagado el ${paidOn}${howPaid}. ¡Gracias!` : 'Aún sin pagar.',
      ]),
    };
  },
};

interface RegistrationForm extends RecipientDetails {
  /** The name of the member whose details the form asks for. */
  member: string;
  link: string;
}

/**
 * The reader in name and the person in member can differ, for example when a parent fills in the
 * form for a child. If isForReader is true, the text speaks to the reader directly and member
 * isn't used. The note about the personal link comes straight after the link that it refers to.
 */
export const registrationFormLetter: LetterTemplate<RegistrationForm> = {
  en: ({ club, name, member, isForReader, link }) => ({
    subject: `${club}: Your registration form`,
    text: joinParagraphs([
      `Hello ${name},`,
      isForReader
        ? `${club} still needs some details from you. It only takes a few minutes.`
        : `${club} still needs some details about ${member}. It only takes a few minutes.`,
      `Open the form: ${link}`,
      personalLinkNote.en,
    ]),
  }),
  es: ({ club, name, member, isForReader, link }) => ({
    subject: `${club}: Tu formulario de inscripción`,
    text: joinParagraphs([
      `Hola, ${name}:`,
      isForReader
        ? `A ${club} todavía le faltan algunos datos tuyos. Solo te llevará unos minutos.`
        : `A ${club} todavía le faltan algunos datos de ${member}. Solo te llevará unos minutos.`,
      `Abre el formulario: ${link}`,
      personalLinkNote.es,
    ]),
  }),
};
