/*
 * Supplies the payment topics that a user can search for in everyday English or Spanish, with the
 * place in the app that each one opens. The list is plain data except for the isAvailable
 * functions, which receive the user's rights and answer whether the entry applies. An entry stands
 * for a question and not for a page, so several entries share a path while their words differ.
 * Seven entries apply only to users without canManagePayments, and the others carry no condition.
 * The one import is a type, so nothing else is loaded through it when the code runs.
 */
import type { SearchEntry } from '@app/area-search';

/**
 * Commas separate the phrases in words, and a line break does not: "renovar el" and "abono" stand
 * on two lines but form one phrase, with the break and the indentation inside the string. When
 * adding a line after the last phrase of a block, first give that phrase a comma, or the two run
 * together. Some words appear twice in one entry, such as "visa" and "paypal", because the English
 * and the Spanish group each have them. Apostrophes are the curved kind throughout, as in "can’t",
 * so a new phrase should use the same character to stay consistent with its neighbours.
 */
export default [
  {
    name: 'myPayments',
    title: 'search.payments',
    icon: 'card-outline',
    opens: { appPath: '/app/payments' },
    words: `
      pay without my parents, pay by myself, pagar sin mis padres,
      season ticket, extend my pass, renew my membership, order a shirt, abono de temporada, renovar el
      abono, pedir una camiseta,
      pay the match fee,
      pagar el partido,
      pay the invoice,
      pagar el recibo, pagar la factura,
      pagar ahora,
      where can I pay, how much do I owe,
      dónde se paga la cuota,
      pagar la ficha, cuánto es la matrícula,
      what does it cost per year,
      cuánto cuesta al año,
      forgot to pay, pay all at once,
      se me ha olvidado pagar, pagarlo todo de golpe,
      pay for my friend’s child, pay for somebody else, when is the money taken, next payment, total, how much altogether, prices of the club, family price, pay the referee fee, pay
      the bus, pay the hotel, team fee, tuition, pay online,
      pagar por otro niño, cuándo me cobran, próximo cobro, cuánto es en total,
      precio familiar, pagar el autobús, pagar el hotel, mensualidad, pagar por internet,
      is the fee per child, how much is it per month, become a member, buy a membership, how much do we
      pay for two kids,
      cuánto se paga al mes, cuánto es por niño, hacerme socio, quiero ser socio,
      until when do I have to pay, when is it due, pay for the uniform, pay for the tournament, pay for
      the camp, pay the coach, see my balance, what do we still have to pay, buy something from the club
      shop,
      hasta cuándo puedo pagar, tengo que pagar la equipación, pagar el torneo, pagar el campamento, qué
      me falta por pagar, comprar en la tienda del club,
      how much is the membership, what does it cost, cuánto cuesta, cuánto es la cuota,
      pay, owe, my bills, invoice, membership fee, subs, dues, kit, shirt, shop, pay for both children,
      pay everything, pay by card, social membership, pay the deposit, buy a shirt, club jacket,
      merchandise, pay in instalments, fee, pay the club, pay money, pay the bill, open invoice,
      amount due, pay everything at once, outstanding payments, what I have to pay, yearly fee,
      annual fee, join fee, pay membership, buy membership, pay a fine, pay for my child, monthly fee,
      season fee, checkout, basket, new shirt for my son, parent pays for a shirt,
      pagar, qué debo, mis facturas, cuota, cuota de socio, ropa, camiseta, tienda,
      pagar por los dos niños, pagar con tarjeta, chándal, pagar a plazos, pagar al club,
      factura pendiente, importe, pagar todo, cuota anual, comprar cuota, pagar una multa,
      pagar por mi hijo, cuota mensual, cesta
    `,
  },
  {
    name: 'receipts',
    icon: 'receipt-outline',
    opens: { appPath: '/app/payments?tab=history' },
    words: `
      I need an invoice,
      see old payments,
      recibo de la cuota, factura del año pasado,
      did you get my money,
      pruebas de que pagué,
      proof I paid, need invoice for work,
      necesito la factura,
      bill in my company name, flexible spending, health insurance bonus, tax deduction, pdf of the
      invoice, statement, print a receipt, confirmation for the insurance,
      factura a nombre de mi empresa, desgravar, extracto, imprimir recibo,
      did I pay already, has my payment arrived, see what I paid last year, did the money arrive, list
      of my payments, how much did I pay this year,
      he pagado ya, ha llegado mi pago, cuánto pagué el año pasado, lista de mis pagos,
      for my taxes, tax return, hacienda, declaración de la renta,
      receipt, proof of payment, invoice for my employer, what have I paid, payment history,
      did my payment go through, tax, print invoice, bill as pdf, confirmation of payment,
      payment confirmation, paid invoices, old invoices, download invoice, invoice copy, tax receipt,
      recibo, justificante, comprobante de pago, qué he pagado, historial de pagos,
      factura para la empresa, factura en pdf, confirmación de pago, facturas pagadas,
      facturas antiguas, descargar factura, copia de la factura,
      member wants a receipt, copy of a receipt,
      certificate of payment, certificado de pago
    `,
  },
  {
    name: 'paymentMethods',
    title: 'payments.details.heading',
    icon: 'wallet-outline',
    opens: { appPath: '/app/payments/details' },
    words: `
      switch my bank, bank, bank account, banco, cuenta bancaria,
      stop auto payments, poner otra tarjeta, pay from another account, replace my card,
      stop monthly payments, cancel automatic payment, stop the direct debit, when will money be taken
      from my account, google pay, visa, mastercard, american express, cvc, wrong account,
      parar los pagos mensuales, cancelar la domiciliación, visa, número de tarjeta,
      change the account you charge,
      cambiar la cuenta donde me cobran, cambiar el banco,
      autopay, turn off automatic payment, remove my card, card expired, my bank changed, pay every
      month automatically,
      quitar el pago automático, ha caducado mi tarjeta, he cambiado de banco, pagar automáticamente,
      new card, change my bank account, credit card, debit card, iban, direct debit, delete my card,
      expired card, standing order, change credit card, bank details, payment method, pay automatically,
      automatic payment, apple pay, paypal, sepa,
      tarjeta nueva, cambiar cuenta bancaria, domiciliación, borrar mi tarjeta, tarjeta caducada,
      recibo domiciliado, datos bancarios, forma de pago, pago automático, paypal
    `,
  },
  {
    name: 'paymentFails',
    icon: 'warning-outline',
    opens: { appPath: '/app/payments/details' },
    // Answers true for a user who can't manage payments: canManagePayments false gives true, and
    // true gives false. The entry opens the same path as paymentMethods, which has no condition,
    // so a user with the right still has an entry for that page, only not under these words. The
    // phrases here describe a payment that doesn't go through, such as "card declined", while
    // paymentMethods has the ones about changing or removing a card, such as "card expired". Keep
    // that division when adding words, because the shared path alone doesn't show which of the two
    // entries a phrase belongs to.
    isAvailable: ({ rights }) => !rights.canManagePayments,
    isHelp: true,
    words: `
      debit returned by bank, recibo devuelto,
      it won’t take my card,
      can’t complete payment, checkout error, payment stuck, pago denegado,
      se queda cargando al pagar, no pasa la tarjeta,
      no me acepta la tarjeta, no puedo pagar con la tarjeta, da error al pagar,
      payment doesn’t work, can’t pay, card declined, my card doesn’t work, payment failed, error when
      paying, pay button does nothing,
      no me deja pagar, no puedo hacer el pago, tarjeta rechazada, no funciona la tarjeta, el pago ha
      fallado, error al pagar
    `,
  },
  {
    name: 'membershipCard',
    title: 'sideMenu.membershipCard',
    icon: 'id-card-outline',
    opens: { appPath: '/app/payments' },
    isHelp: true,
    words: `
      member card, proof of membership, membership number, id, member id, my card, club card,
      digital card, proof that I’m a member,
      carné, carnet de socio, número de socio, acreditación, tarjeta de socio, carné digital
    `,
  },
  {
    name: 'payLater',
    icon: 'hourglass-outline',
    opens: { appPath: '/app/contacts/contactAdmins' },
    // The phrase "can’t pay" is in this entry and in paymentFails, and both have the same
    // condition, so a user without the right has two candidates for it. They lead to different
    // places: paymentFails opens the payment details, for a card that doesn't work, and this one
    // opens contactAdmins, for a person who lacks the money. The overlap follows from the phrase,
    // which fits both situations. Phrases that name the cause, such as "lost my job" or "payment
    // failed", are in one entry only. A missing canManagePayments counts like false here, since
    // the negation of undefined is also true.
    isAvailable: ({ rights }) => !rights.canManagePayments,
    isHelp: true,
    words: `
      change the payment date, I don’t have money for the trip, cambiar la fecha de pago, no tengo dinero
      para el viaje,
      can you give me a discount,
      me pueden hacer un descuento,
      can’t afford camp,
      no puedo pagarlo todo,
      I can’t afford it, es mucho dinero,
      wait until payday, can I pay in pieces, short on cash this month,
      can I split it into payments, need more time, can’t pay right now,
      pagar poco a poco, no puedo pagar todo junto, no llego a fin de mes,
      too poor, social fund, reduced rate, half price, instalments, payment plan, welfare, benefits,
      pensioner, retired, disabled, family with many children, third child free, pay in two parts,
      tarifa reducida, jubilado, pensionista, discapacidad, tercer hijo, pagar en dos veces, prórroga,
      pay half now, pay half now and half later, pay the rest later,
      pagar la mitad ahora, pagar una parte ahora,
      financial aid, scholarship, can’t pay this month, lost my job, single mother, pay next month, too
      much money, pay at the end of the month,
      ayuda económica, beca, no puedo pagar este mes, me he quedado sin trabajo, madre soltera, pagar el
      mes que viene, familia numerosa,
      sibling discount, discount for the second child, family discount, descuento hermanos, descuento por el
      segundo hijo,
      can’t afford it, hardship, ask for more time, pay later, discount, concession, student price,
      reduced fee, pay in parts, extension, too expensive, student, unemployed, less money,
      cheaper for me, help with the fee, fee is too high, can’t pay, delay payment, financial help,
      no puedo pagar, pagar más tarde, descuento, aplazar el pago, precio reducido, pagar por partes,
      demasiado caro, estudiante, en paro, ayuda con la cuota, no tengo dinero, retrasar el pago
    `,
  },
  {
    name: 'wrongBill',
    icon: 'warning-outline',
    opens: { appPath: '/app/contacts/contactAdmins' },
    isAvailable: ({ rights }) => !rights.canManagePayments,
    isHelp: true,
    words: `
      me han pasado un recibo que no toca,
      me han cobrado mal,
      what happens if I don’t pay,
      qué pasa si no pago,
      fee for a game we didn’t play, I never ordered this, dispute a charge, it shows unpaid,
      no he pedido esto, sale un pago que no es mío, ya está pagado y me lo reclaman, por qué es más
      caro, me han cobrado un partido que no jugué,
      I already paid this, why do I owe money, charged for someone else, paid twice,
      they charged me too much, pone pendiente y está pagado, me cobran de más, por qué me cobran esto,
      ya lo pagué,
      double fine, fine I don’t deserve, charged for training I missed, not my invoice,
      old bill, amount is different, paid in cash but still due, paid by transfer but still open,
      collection letter, why do I owe, what is this payment for, price went up, more than
      last year,
      multa injusta, no es mi hijo, factura que no es mía, pagué en efectivo y sigue pendiente, hice la
      transferencia, por qué debo, para qué es este pago, ha subido el precio, más que el año pasado,
      charged twice, why was I charged, I already paid, reminder but I paid, paid but it still says due,
      wrong bill, wrong amount, bill is wrong, invoice is wrong, overcharged, I don’t owe this, what is
      this charge, unknown payment, why so expensive, question about a bill, paid by mistake,
      me cobraron dos veces, ya he pagado, ya pagué, recordatorio pero he pagado, factura equivocada,
      importe equivocado, la factura está mal, me han cobrado de más, no debo esto, qué es este cobro,
      por qué tan caro, pagué por error
    `,
  },
  {
    name: 'payOtherwise',
    icon: 'cash-outline',
    opens: { appPath: '/app/contacts/contactAdmins' },
    // Several phrases here are also in paymentMethods: "apple pay", "bank details", "standing
    // order" and "paypal". There they concern the user's own means of payment and open the payment
    // details, and here they concern paying the club by another route and open contactAdmins.
    // Longer phrases remove the doubt, as "iban" alone is in paymentMethods while "iban of the
    // club" is here. For a user with canManagePayments this function returns false, so of the two
    // only paymentMethods still applies to the shared phrases. "Pay the coach" is likewise shared
    // with myPayments, which has no condition either.
    isAvailable: ({ rights }) => !rights.canManagePayments,
    isHelp: true,
    words: `
      no credit card,
      le doy el dinero al entrenador,
      no tengo tarjeta,
      can I mail a check, I don’t have a credit card, drop off cash, what’s the bank account number,
      ingresar el dinero, dar el dinero en mano,
      send a check, can I pay in person, give the money to the coach,
      puedo darle el dinero al entrenador,
      apple pay, bank details, standing order, envelope, coins, wire transfer, money order, cash app,
      sort code, reference for the transfer, pay at the desk,
      sobre con dinero, concepto de la transferencia, datos bancarios del club, en ventanilla,
      pay cash, pay in cash, bank transfer, bank details of the club, iban of the club, paypal, venmo,
      zelle, check, cheque, pay the coach, pay without a card, paypal,
      pagar en efectivo, pagar en mano, transferencia, número de cuenta del club, iban del club, bizum,
      pagar al entrenador, pagar sin tarjeta
    `,
  },
  {
    name: 'relativePays',
    icon: 'gift-outline',
    opens: { appPath: '/app/payments' },
    // Unlike most entries with this condition, this one opens the payments page itself, the same
    // path as myPayments. A user with canManagePayments therefore loses these phrases but not the
    // destination, since myPayments applies to everyone. The two entries divide by who pays for
    // whom: "pay for my friend’s child" is in myPayments, where the user pays for another person,
    // and "grandma pays the fee" is here, where another person pays for the user. "Pay for my
    // grandson" is here too, as it describes the same payment from the grandparent's side.
    // Changing the path of one entry doesn't change the other.
    isAvailable: ({ rights }) => !rights.canManagePayments,
    isHelp: true,
    words: `
      pay for my grandson, pay for my granddaughter, pagar la cuota de mi nieto,
      grandad wants to pay, grandma pays the fee, grandparents pay, can my grandfather pay the membership,
      somebody else pays for us, uncle pays, pay as a gift, fee as a birthday present, send the bill to
      grandma, payment link for grandad, pay with somebody else’s card,
      el abuelo quiere pagar, la abuela paga la cuota, pagan los abuelos, paga otra persona, pagar como
      regalo, la cuota como regalo de cumpleaños, enviar el pago a la abuela, pagar con la tarjeta de otro
    `,
  },
  {
    name: 'splitBill',
    icon: 'people-outline',
    opens: { appPath: '/app/contacts/contactAdmins' },
    // Halves occur in two entries with different meanings. "Each parent pays half" is here,
    // because two people share one amount, while "pay half now and half later" is in payLater,
    // because one person spreads it over time. Both entries have the same condition and open
    // contactAdmins, so a phrase in the wrong one still reaches the same path but under the wrong
    // topic. Collections among members belong here as well, for example "collect for a gift" or
    // "beer money". The general phrase "pay in instalments" is in neither of them but in
    // myPayments, which has no condition.
    isAvailable: ({ rights }) => !rights.canManagePayments,
    isHelp: true,
    words: `
      money for the coach’s present, collect for a gift, bote para el regalo del entrenador,
      dad and I each pay,
      mitad y mitad, two parents one bill,
      entre los dos padres,
      share the cost with another family,
      compartir el gasto,
      split the bill, share the cost, split the fee with my ex, each parent pays half, half each, split
      a pizza, beer money, pay my friend back, kitty,
      dividir la factura, pagar a medias, cada padre paga la mitad, repartir los gastos, dinero para
      cervezas, bote
    `,
  },
  {
    name: 'changeOrder',
    icon: 'cube-outline',
    opens: { appPath: '/app/contacts/contactAdmins' },
    isHelp: true,
    words: `
      didn’t get my shirt,
      need a bigger shirt, swap for a medium,
      tracksuit, socks size, kid grew, too tight, too long, name on the shirt, number on the shirt,
      broken zip, wrong colour, delivery, shipping, pick up my order, collect the jacket, exchange, lost
      my jersey need a new one,
      chándal, le queda corto, ha crecido, nombre en la camiseta, cremallera rota, envío, recoger el
      pedido, cambiar por otra talla,
      I haven’t got my shirt yet, when does the uniform arrive, the jacket doesn’t fit, ordered the
      wrong size, jersey is ripped,
      no me ha llegado la camiseta, la chaqueta no me vale, pedí la talla equivocada,
      change the size, shirt size, jersey size, wrong size, swap shirt size, exchange a shirt, return a
      hoodie, too small, too big, cancel an order, where is my order, when do I get my shirt,
      lost my jersey,
      talla, cambiar la talla, talla equivocada, talla de la camiseta, cambiar una camiseta, devolver
      una sudadera, me queda pequeña, me queda grande, anular un pedido, dónde está mi pedido, cuándo
      llega la camiseta
    `,
  },
  {
    name: 'buyTicket',
    icon: 'ticket-outline',
    opens: { appPath: '/app/events' },
    isHelp: true,
    words: `
      special tickets, VIP ticket, student ticket, cheaper ticket, entrada especial, entrada reducida,
      apuntarnos a la comida,
      bring my wife to the dinner,
      sign up for the fun run,
      vamos cuatro a la cena,
      register for the tournament,
      gala, prom, concert, festival, raffle tickets, quiz night, Christmas dinner, table for six,
      vegetarian menu, guest list, dress code, sold out, waiting list for the party,
      gala, concierto, festival, noche de juegos, cena de navidad, mesa para seis, menú vegetariano,
      agotado,
      bring my family to the party, tickets for my family, how much are the tickets, sign up for the
      tournament, sign my child up for camp, reserve seats, hotel for the tournament,
      entradas para toda la familia, cuánto cuesta la entrada, apuntar a mi hijo al campus, apuntarse al
      torneo, hotel del torneo,
      plus one, bring a friend to the ball, acompañante,
      tickets for the ball, dinner, summer camp, social event, ticket for a friend, ticket for a guest,
      book a place, sign up for a trip, Christmas party, buy entry, buy tickets, ticket, weekend trip,
      tournament trip, pay for a trip, trip deposit, book for the party, friend wants to come,
      bring a friend, seats,
      entradas para la cena, entrada para el baile, fiesta, campamento, entrada para un amigo,
      reservar plaza, apuntarse a un viaje, comprar entrada, entrada, excursión, pagar la excursión,
      llevar a un amigo, asientos
    `,
  },
  {
    name: 'passOnTicket',
    icon: 'gift-outline',
    opens: { appPath: '/app/contacts/contactAdmins' },
    // This entry concerns a ticket or membership that the user already has, while buyTicket
    // concerns getting one. "Ticket for a friend" is therefore in buyTicket and opens the events,
    // and "give my ticket to a friend" is here and opens contactAdmins. Since buyTicket has no
    // condition, it still applies when canManagePayments makes this function return false. The
    // rights parameter needs no annotation, because the satisfies clause at the end of the list
    // takes its type from SearchEntry. That clause also makes the compiler report a misspelt or
    // missing property in an entry, without widening the type of the exported list.
    isAvailable: ({ rights }) => !rights.canManagePayments,
    isHelp: true,
    words: `
      print my ticket, show my ticket at the door, imprimir la entrada, enseñar la entrada,
      can’t use my ticket, give my ticket away, pass on my ticket, pasar mi entrada,
      give my ticket to a friend, give away a ticket, sell my ticket, somebody else uses my ticket, change
      the name on a ticket, swap my ticket, swap my seat, lost my ticket, where is my ticket, give my pass
      to my brother, pass on my membership, transfer my ticket, transfer my membership to somebody, return a
      ticket,
      regalar mi entrada, dar mi entrada a un amigo, vender mi entrada, cambiar el nombre de la entrada,
      cambiar mi asiento, he perdido la entrada, dónde está mi entrada, pasar mi abono a mi hermano, dejar
      mi abono, devolver una entrada
    `,
  },
] satisfies SearchEntry[];
