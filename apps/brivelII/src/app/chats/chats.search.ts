/*
 * Describes what the search can find about chats, messages and emails, as plain data without any
 * logic of its own apart from two conditions on the person's rights. Some entries lead straight to
 * a page or an action, and others first explain how something is done or that it isn't offered in
 * the expected way. An entry gets its target either from `opens` or, for the tools of the club,
 * from `tool`, which also limits who finds it. Several entries share one target and differ only in
 * their phrases and help text, so changing a target here means looking at its other entries, too.
 */
import type { SearchEntry } from '@app/area-search';

/**
 * In `words`, only commas separate phrases. A line break doesn't: "wrong" at the end of one line
 * and "bag" at the start of the next belong to one phrase. So each line that ends a phrase needs
 * its comma, or that phrase runs into the next one. The same phrase may be in several entries, as
 * "group chat for parents" is in `chats` and `muteChat`. An entry without `title` or `text` needs
 * them in `search/i18n/find/` under its `name`, so renaming it means renaming those texts.
 * `satisfies` at the end checks the fields but keeps the exact types of the values.
 */
export default [
  {
    name: 'chats',
    title: 'tabs.chats',
    icon: 'chatbubbles-outline',
    opens: { appPath: '/app/chats' },
    words: `
      is there a group chat,
      look at the team messages,
      mensajes del equipo,
      see what coach wrote, open the team chat, read the messages, where are my messages,
      leer lo que ha escrito el entrenador, ver mis mensajes, abrir los mensajes,
      see my messages,
      ver los mensajes,
      find my team chat, can’t find the chat, unread, answer a message, new message, dms,
      no encuentro el chat, sin leer, contestar un mensaje,
      group chat for parents,
      grupo de whatsapp, chat de padres,
      join the chat of my team, where is the team chat, I’m not in the chat, read the chat of my team,
      entrar en el chat del equipo, no estoy en el chat, dónde está el chat,
      messages, conversations, inbox, team chat, read messages, read my messages, unread messages,
      what did they write,
      mensajes, conversaciones, chat del equipo, leer mensajes, mensajes sin leer
    `,
  },
  {
    name: 'startChat',
    title: 'adminMenu.startChat',
    icon: 'chatbox-ellipses-outline',
    opens: { funcName: 'startChat' },
    words: `
      message only the coach, escribir solo al entrenador,
      is my son at training, has my son arrived, ha llegado mi hijo, mi hija está en el entrenamiento,
      nutrition, lose weight, period cramps, me ha venido la regla,
      find a substitute coach, who can take training for me, share a room on the trip, buscar sustituto para
      entrenar, compartir habitación,
      speak with the trainer about my son,
      hablar con la entrenadora de mi hija,
      coach doesn’t play my son,
      write a message, write a text,
      escribir un mensaje, cómo escribo un mensaje,
      congratulate the team, get in touch with the coach,
      escribir a un padre,
      what does the coach need from us,
      escribir al grupo,
      happy birthday to the coach, send a note to coach, text another mom,
      comentarle algo al míster, decirle al entrenador que está nervioso, escribirle al profe, contacto
      del entrenador, felicitar al entrenador,
      introduce myself to the team, cheer up message for the team,
      no encuentro al entrenador,
      say hello to the team, say hi,
      saludar al equipo, presentarme,
      goalie, goalkeeper, defender, striker, more playing time, why is my son on the bench, thank you
      message, apologise, gift for the coach, ask a parent for a favour, carpool with another family,
      talk to my daughter, invite parents to a birthday,
      portero, defensa, delantero, por qué está en el banquillo, regalo para el entrenador,
      pedir un favor a otra familia, escribir a mi hija, no me dejan jugar,
      email of the coach, coach’s email address, is the coach angry with me, ask the coach something
      private, write to my grandson, chat with my grandson, say sorry to the coach,
      correo del entrenador, hablar con mi nieto, disculparme con el entrenador,
      can I watch training, can parents stay at practice, can I come and watch my child train, flowers
      for the coach, thank the coach,
      se pueden quedar los padres, dar las gracias al entrenador,
      I want to be goalkeeper, play in another position, change my position, playing time of my child,
      ask why my child doesn’t play, talk to other parents, write to another parent, contact a teammate,
      make a group with friends, parents’ group, ask the coach for extra training,
      jugar de portero, cambiar de posición, por qué no juega mi hijo, hablar con otros padres, escribir
      a otra madre, grupo de padres, preguntar al míster,
      dm, send a photo to the team, enviar una foto al equipo,
      send a message, write to the coach, contact the manager, talk to somebody, text my trainer,
      message my team, new group, ask the coach a question, whatsapp, tell the coach, tell both coaches,
      contact, contact coach, tell my trainer, write to somebody, new chat, send a text,
      talk to the trainer, ask somebody, private message, direct message, message to a player,
      tell the coach that my child is ill, number of the coach, phone number of the coach, call the coach,
      teléfono del entrenador, número del entrenador, llamar al entrenador,
      enviar un mensaje, escribir al entrenador, hablar con alguien, mensaje al equipo,
      preguntar al entrenador, avisar al entrenador, nuevo grupo, contactar, hablar con el entrenador,
      mandar un mensaje, mensaje privado, chat nuevo, decir al entrenador,
      group chat, chat with the board, private chat, group for parents, chat de grupo, chat de padres,
      grupo de padres, nuevo chat, chat de la junta,
      a quién escribo,
      who to contact,
      write to one member, escribir a un socio
    `,
  },
  {
    name: 'messageMany',
    icon: 'megaphone-outline',
    opens: { funcName: 'startChat' },
    needs: ['isManager'],
    isHelp: true,
    words: `
      see which parents read it,
      broadcast, write to the parents only, message all parents, mass message, email everybody,
      tell the whole team, write to all coaches, announcement, circular, newsletter,
      message to everybody, parents, group message, inform everyone, inform parents, notify parents,
      notify the team, tell the families, email parents, all coaches, email the team, mail to all,
      bulk message, send information, only parents, tell everyone,
      difusión, escribir solo a los padres, mensaje a todos los padres,
      escribir a todos los entrenadores, comunicado, circular, mensaje a todo el equipo,
      mensaje a las familias, informar a todos, informar a los padres, avisar al equipo,
      mandar un correo a todos, solo a los padres,
      sms, text message to everybody,
      write to all my coaches, tell the under 12 parents, send a note to three teams,
      write to everyone who plays, let families know, remind everybody, text the parents,
      message to all managers, escribir a todas las familias, avisar a los padres del equipo,
      mandar un recordatorio a todos, mensaje a los entrenadores,
      message all, message parents, message team, message coaches, email team, email coaches, send reminder,
      tell parents, mensaje a todos, mensaje a los padres, avisar a los padres, escribir a los entrenadores,
      mandar un pdf a los padres,
      ask all parents, anuncio para todos, preguntar a todos los padres
    `,
  },
  {
    name: 'notificationsTool',
    title: 'clubTools.tools.notifications',
    text: 'clubTools.about.notifications',
    icon: 'megaphone-outline',
    tool: 'notifications',
    words: `
      announce to all members, push message, email all members, tell everybody about the annual meeting,
      write to the whole club, with an attachment, newsletter, inform all members, email to everyone,
      invite everybody to the general meeting, mail the club, letter to members, send agenda,
      avisar a todos los miembros, correo a todos los socios, mensaje a todo el club,
      convocar la asamblea, circular, con un archivo adjunto, informar a todos los socios,
      carta a los socios, enviar el orden del día,
      tell everyone about the party, mail with a file, happy new year to everybody, greetings to members,
      season’s greetings, send the programme, let all members know, felicitar la navidad,
      avisar a todo el club, escribir a todos los socios, mandar el programa,
      email everyone, email all, announcement, broadcast, message whole club, mail with attachment,
      correo a todos, comunicado, boletín, difusión, correo con archivo,
      weekly mail, monthly news, correo semanal, noticias del mes, mailshot
    `,
  },
  {
    name: 'poll',
    icon: 'list-outline',
    opens: { appPath: '/app/chats' },
    isHelp: true,
    words: `
      kickabout on Sunday, who’s in, organise a game ourselves, play without the coach,
      pachanga, quién se apunta, quedar para jugar,
      vote, survey, which day suits best, find a date, doodle, opinion, questionnaire for the team,
      ask the team, question to the team, let the team decide, which date, find a date for a friendly,
      doodle poll, ask for preferences,
      votación, qué día va mejor, buscar una fecha, preguntar al equipo, sondeo, que el equipo decida,
      qué fecha, elegir fecha, preguntar qué día,
      which weekend suits everybody, vote for captain, choose the new kit, yes or no question,
      what do parents think, votar al capitán, elegir la equipación, qué opinan los padres,
      qué fin de semana va mejor,
      poll, election, encuesta, votar, elecciones, buscar fecha,
      vote on the budget, secret vote, show of hands, votación a mano alzada,
      choose a name, elegir nombre
    `,
  },
  {
    name: 'askTeam',
    icon: 'cube-outline',
    opens: { appPath: '/app/chats' },
    isHelp: true,
    words: `
      somebody to play with, buscar compañero para jugar,
      secondhand cleats,
      who took my ball,
      ha perdido un guante,
      kid came home with wrong coat, buy used equipment, whose water bottle is this,
      tengo una sudadera que no es mía,
      someone took my son’s jacket,
      alguien ha visto una chaqueta,
      missing gloves, missing phone, found keys, found a phone, whose is this, somebody took the wrong
      bag, glasses left in the changing room, umbrella, scarf, hat, backpack, outgrown boots, ski boots,
      spare ticket, swap duties, looking for a tennis partner, training partner, recommend a physio,
      where do you buy shin guards,
      gafas, paraguas, bufanda, gorro, mochila, llaves encontradas, de quién es esto, se llevó mi bolsa,
      botas que se le han quedado pequeñas, entrada de sobra, alguien para entrenar, recomendar fisio,
      dónde comprar espinilleras,
      who has the balls, who has the first-aid kit, left his jacket on the bus, forgot his jacket, left
      my phone in the changing room,
      quién tiene los balones, quién tiene el botiquín, se dejó la chaqueta en el autobús, me dejé el
      móvil en el vestuario,
      lost jacket, lost my boots, lost property, lost and found, left my bag at training, forgot my
      water bottle, found a shirt, wrong jacket, sell my old boots, second
      hand, used kit, give away, does anybody have spare shin pads, borrow, swap boots, marketplace,
      perdió la chaqueta, he perdido las botas, objetos perdidos, se dejó la mochila, olvidó la botella,
      encontré una camiseta, se llevó otra chaqueta, vender botas usadas, segunda mano, regalar ropa,
      prestar, mercadillo
    `,
  },
  {
    name: 'muteChat',
    icon: 'volume-mute-outline',
    opens: { appPath: '/app/chats' },
    isHelp: true,
    words: `
      they keep adding me to a group, added to a group again, stop adding me to groups,
      me añaden otra vez al grupo, me meten en grupos,
      group chat too loud,
      callar el chat,
      el grupo no para,
      kicked out of the chat, removed from the group, spam in the chat, memes, somebody writes at night,
      block the group,
      me han echado del grupo, memes, escriben de noche,
      group chat for parents,
      too many whatsapp messages, phone buzzes all the time, stop the team chat, leave the parents’
      chat, hide a chat,
      no para de sonar, salir del chat de padres, quitar el grupo,
      silence a chat, too many messages, annoying chat, leave a group, quit a conversation,
      stop messages, exit chat, quit group, leave conversation, turn off chat, too many chat messages,
      delete a chat, archive a chat,
      silenciar un chat, demasiados mensajes, chat pesado, salir de un grupo, dejar un chat,
      abandonar grupo, dejar conversación, apagar el chat
    `,
  },
  {
    name: 'blockUser',
    icon: 'ban-outline',
    opens: { appPath: '/app/chats' },
    isHelp: true,
    words: `
      an adult writes to me, an adult from the club texts me, coach writes to me at night, someone insults
      me, un adulto me escribe, el entrenador me escribe por la noche,
      somebody sent me something gross, disgusting picture, sent me something disgusting,
      me ha mandado algo asqueroso,
      somebody from the team bothers me, a boy bothers me,
      un chico me molesta,
      un hombre me escribe, unknown person texts me,
      don’t want messages from her,
      denunciar a uno,
      me escribe un desconocido, no quiero que me escriba,
      someone sends bad pictures, report a chat, stop him from messaging,
      somebody keeps writing to me, keeps texting me,
      no deja de escribirme,
      creepy message, weird message, strange messages, mensaje raro,
      bullying, harassment, somebody bothers me, abuse, safeguarding, unwanted messages,
      complaint about a member, block a person, insult, somebody annoys me, someone annoys me, bully,
      stalker, unwanted contact, someone is mean, feel unsafe, stop somebody from writing to me,
      offensive messages, report abuse, ban somebody, unblock, blocked by mistake,
      acoso, alguien me molesta, bullying, insultos, mensajes que no quiero, queja de alguien,
      protección de menores, me molestan, me insultan, no me siento seguro, mensajes ofensivos,
      denunciar acoso, desbloquear, bloqueado sin querer,
      someone sends bad messages, mensajes malos
    `,
  },
  {
    name: 'findMessage',
    icon: 'search-outline',
    opens: { appPath: '/app/chats' },
    isHelp: true,
    words: `
      dónde está el mensaje del torneo,
      coach said something last month, search in the chat,
      qué dijo el entrenador la semana pasada,
      old message, what did the coach write, message from three weeks ago, search chats, lost message,
      search messages, find a message, find what somebody wrote, tour message, message history,
      earlier messages,
      mensaje antiguo, qué escribió el entrenador, buscar en los chats, mensaje de hace semanas,
      buscar mensaje, historial de mensajes, mensajes anteriores,
      search a chat
    `,
  },
  {
    name: 'olderMessages',
    icon: 'chatbubbles-outline',
    opens: { appPath: '/app/dashboard' },
    isHelp: true,
    words: `
      new member can’t see old messages, messages from before I joined, chat history for new members,
      el nuevo no ve los mensajes anteriores, mensajes de antes de entrar
    `,
  },
  {
    name: 'deleteMessage',
    icon: 'trash-outline',
    opens: { appPath: '/app/chats' },
    isHelp: true,
    words: `
      undo message,
      borrar lo que escribí, lo mandé al chat equivocado,
      delete a photo in the chat, sent a photo by mistake, typo in my message,
      borrar la foto del grupo, envié una foto sin querer,
      delete a message, unsend a message, take back a message, wrong chat, sent to the wrong person,
      edit a message, remove what I wrote,
      borrar un mensaje, eliminar mensaje, mensaje equivocado, me equivoqué de chat, retirar un mensaje,
      editar un mensaje
    `,
  },
  {
    name: 'readReceipts',
    icon: 'checkmark-done-outline',
    opens: { appPath: '/app/chats' },
    isHelp: true,
    words: `
      did coach see my message,
      has the coach read it, did my message arrive, ha leído mi mensaje, le ha
      llegado mi mensaje,
      read receipt, has seen my message, blue ticks, did they read it, seen, has everyone read it,
      who saw my message,
      quién ha visto mi mensaje, leído, confirmación de lectura, visto, lo han leído todos,
      did they see my message, who has seen it, nobody answers, quién lo ha visto, han leído mi mensaje
    `,
  },
  {
    name: 'emailReports',
    title: 'clubTools.tools.emailReports',
    text: 'clubTools.about.emailReports',
    icon: 'mail-open-outline',
    tool: 'emailReports',
    words: `
      see emails I sent, old newsletters, archive of emails, ver los correos enviados, boletines antiguos,
      who has read my email, delivered, opened, bounced, wrong email address, spam,
      did everybody read it, who opened the email, mail statistics,
      quién ha leído el correo, entregado, rebotado, quién abrió el correo,
      did the newsletter arrive, who opened the mail, mails come back, email bounced, emails land in spam,
      nobody reads our emails, wrong mail addresses, ha llegado el correo, los correos vuelven,
      acaban en spam, quién lo ha abierto,
      email not arrived, who opened, open rate, correo no llega, quién abrió,
      they say they got no mail, quién recibió el correo, se envió el correo,
      did members get the email, han recibido el correo, who read the newsletter, quién leyó el boletín,
      who got my email
    `,
  },
  {
    name: 'sentEmail',
    icon: 'mail-outline',
    tool: 'notifications',
    isHelp: true,
    words: `
      sent an email to the wrong people,
      take back an email, unsend an email, schedule an email, send an email later, mistake in an email,
      anular un correo, programar un correo, enviar un correo más tarde, error en un correo
    `,
  },
  {
    name: 'emailSignature',
    icon: 'mail-outline',
    tool: 'notifications',
    isHelp: true,
    words: `
      email signature, signature for emails, sign my emails, footer of an email, my name under emails,
      firma de correo, firma para los correos, pie de un correo
    `,
  },
  {
    name: 'playingTime',
    icon: 'chatbubbles-outline',
    opens: { funcName: 'startChat' },
    // `needs` can only demand a right, so hiding an entry from people who have one takes a
    // function. With `isManager` true this returns false, and the entry stays hidden. Otherwise it
    // returns true. The phrases are complaints about a coach from players and parents, and the
    // entry opens the same action as `messageMany`, which demands `isManager`. The two conditions
    // are opposites, so nobody gets both entries for that one action.
    isAvailable: ({ rights }) => !rights.isManager,
    isHelp: true,
    words: `
      my son never plays, my daughter is always on the bench, I never play, hardly plays, change coach, want
      another coach, unhappy with the coach, coach has favourites, coach isn’t fair, disagree with the
      coach, bad training,
      mi hijo no juega nunca, mi hija siempre está en el banquillo, nunca juego, cambiar de entrenador, no
      estoy contento con el entrenador, el entrenador tiene favoritos, no es justo
    `,
  },
  {
    name: 'equipment',
    icon: 'football-outline',
    opens: { appPath: '/app/chats' },
    // This tests `clubAdmin`, not `isManager` as in `playingTime`. A person who has `isManager`
    // but not `clubAdmin` therefore passes here, although `playingTime` is hidden from them. That
    // suits the phrases, because someone who runs a team may also have to ask about missing balls
    // or bibs. Exchanging one right for the other would change who finds the entry without any
    // type error, as both are fields of `Rights`.
    isAvailable: ({ rights }) => !rights.clubAdmin,
    isHelp: true,
    words: `
      borrow a ball, borrow equipment, borrow a tracksuit, return borrowed equipment, what do I have on
      loan, equipment on loan, damaged equipment, broken goal, missing ball, missing bibs, we need new
      balls, reserve cones, who has the bibs, return my kit when I leave,
      pedir prestado material, devolver material prestado, qué tengo prestado, material roto, faltan
      balones, faltan petos, necesitamos balones, reservar conos, quién tiene los petos
    `,
  },
  {
    name: 'childChats',
    icon: 'chatbubbles-outline',
    opens: { appPath: '/app/chats' },
    isHelp: true,
    words: `
      read my son’s messages, read my daughter’s chats, who writes to my daughter, limit chats for my son,
      my son should not chat, switch off chat for my child, my child has no chat, message a child directly,
      may a coach write to a child, write to a player under 18,
      leer los mensajes de mi hijo, quién escribe a mi hija, que mi hijo no tenga chat, quitar el chat a mi
      hija, escribir a un menor, puede el entrenador escribir a un niño
    `,
  },
  {
    name: 'chatLimits',
    icon: 'chatbox-ellipses-outline',
    opens: { appPath: '/app/chats' },
    isHelp: true,
    words: `
      voice message, voice note, call someone, video call, anonymous message, message without my name,
      translate a message, see who is online, online status, last seen, send my location,
      mensaje de voz, nota de voz, audio, llamar a alguien, videollamada, mensaje anónimo, traducir un
      mensaje, quién está en línea, enviar mi ubicación
    `,
  },
] satisfies SearchEntry[];
