/** The answers of the demonstration model as the concierge, by language. */
export const REPLIES = {
  pt: {
    /** Matches words and letters that are typical of this language. */
    spoken:
      /(?<!\p{L})(?:olá|oi|como|crie|cria|uma?|abra|mova|pasta|projeto|você|não|busque|apague|exclua|renomeie|as|os|isso|esta|minhas?|onde|obrigad[oa])(?!\p{L})|ç|ã|õ/giu,
    /** Comes before the actions. */
    begins: 'Certo, é para já.',
    done: 'Pronto, está feito.',
    /** Only a part of the request was done. `{rest}` is the other part, in the person's words. */
    partly:
      'Fiz uma parte. Isto eu não sei fazer, pois sou só o **modelo de demonstração**: "{rest}". Com uma API em **Configurações → IA**, o Concierge faz o pedido inteiro.',
    failed: 'Não deu certo: veja o motivo no cartão da ação e peça de novo.',
    /** An action waits for the person's click on its card. */
    waits: 'Falta o seu clique: veja no cartão o que vai aonde, e clique em **Executar**.',
    /** The request was not understood. Shows examples of those that are. */
    able: 'Sou o **modelo de demonstração**, que trabalha por regras. Para conversar de verdade, adicione uma API em **Configurações → IA**. Até lá, sigo pedidos simples como estes:\n\n- Crie um projeto Viagem\n- Mova a thread Lisboa para o projeto Viagem\n- Crie uma nova thread\n- Busque preços\n- Envie o prompt Olá\n- Abra as configurações',
    /** Explains how people do something by themselves, by subject. */
    how: {
      thread:
        'Clique em **Nova thread**, no topo, e escolha **Sincronizada** (IA na nuvem) ou **Modo Cofre** (só neste aparelho). Se quiser, peça "crie uma nova thread" e eu faço.',
      remove:
        'Na tela principal, clique em **Arquivar ou excluir** no cartão da thread (no celular, segure antes o cartão) e em **Excluir permanentemente**. Isso não tem volta, e só você pode fazer.',
      rename: 'Clique no título, no topo da thread ou no cartão dela na tela principal, e escreva outro.',
      knowledge:
        'Abra a thread, clique em **Conhecimento** (o cérebro, no topo) e solte o documento ali. A IA passa a usá-lo nas respostas.',
      coop: 'Abra a thread, clique no botão com duas pessoas, no topo, e em **Iniciar nova sessão CO-OP**: ali aparecem o código e o link para convidar.',
      publish:
        'Abra a thread e, em **Mais ações** (⋯), escolha **Link público**. Quem tiver o link lê a thread, sem precisar de conta.',
      modes:
        'O botão com o nome do modelo, sob o texto do prompt, escolhe o modo: **Texto** escreve e revisa, **Código** programa e mostra uma prévia, **Imagem** cria imagens.',
    },
  },
  en: {
    spoken:
      /(?<!\p{L})(?:hello|hi|how|the|create|make|open|move|folder|project|please|put|search|send|what|where|delete|rename|this|my|do|is|new|settings|thanks?)(?!\p{L})/giu,
    begins: 'Sure, right away.',
    done: 'There you go, all done.',
    partly:
      'I did part of it. I\'m only the **demonstration model** and can\'t do this: "{rest}". With an API under **Settings → AI**, the Concierge does all of it.',
    failed: "That didn't work: the action's card says why. Ask me again afterwards.",
    waits: 'This needs a click from you: the card shows what goes where. Then press **Run**.',
    able: "I'm the **demonstration model**, which works by rules. For a real conversation, add an API under **Settings → AI**. Until then I follow plain requests like these:\n\n- Create a project called Trip\n- Move the thread Lisbon to the project Trip\n- Create a new thread\n- Search for prices\n- Send the prompt Hello\n- Open the settings",
    how: {
      thread:
        'Click **New thread** at the top and choose **Synced** (AI in the cloud) or **Vault Mode** (on this device only). Or say "create a new thread", and I\'ll do it.',
      remove:
        "On the main screen, click **Archive or delete** on the thread's card (on a phone, hold the card first), and then **Delete permanently**. This can't be undone, and only you can do it.",
      rename: 'Click the title, at the top of the thread or on its card on the main screen, and type a new one.',
      knowledge:
        'Open the thread, click **Knowledge** (the brain at the top) and drop the document there. From then on the AI uses it in its answers.',
      coop: 'Open the thread, click the button with two people at the top, and then **Start a new CO-OP session**: there you get the code and the link to invite with.',
      publish:
        'Open the thread and choose **Public link** under **More actions** (⋯). Whoever has the link can read the thread without an account.',
      modes:
        'To choose the mode, click the button with the name of the model, below the prompt: **Text** writes and reviews, **Code** programs and shows a preview, **Image** makes images.',
    },
  },
  es: {
    spoken:
      /(?<!\p{L})(?:hola|cómo|crea|creo|una?|mueve|carpeta|proyecto|envía|qué|el|los|hilo|hilos|nuevo|borra|elimina|esto|este|dónde|gracias|ajustes)(?!\p{L})|ñ|¿|¡/giu,
    begins: 'Claro, enseguida.',
    done: 'Listo, ya está hecho.',
    partly:
      'Hice una parte. Esto no lo sé hacer, porque solo soy el **modelo de demostración**: "{rest}". Con una API en **Configuración → IA**, el Concierge hace todo lo que pides.',
    failed: 'No funcionó: la tarjeta de la acción dice por qué. Después, pídemelo de nuevo.',
    waits: 'Falta tu clic: la tarjeta muestra qué va adónde. Después pulsa **Ejecutar**.',
    able: 'Soy el **modelo de demostración**, que sigue reglas fijas. Para conversar de verdad, añade una API en **Configuración → IA**. Mientras tanto, atiendo peticiones sencillas como estas:\n\n- Crea un proyecto Viaje\n- Mueve el hilo Lisboa al proyecto Viaje\n- Crea un nuevo hilo\n- Busca precios\n- Envía el prompt Hola\n- Abre la configuración',
    how: {
      thread:
        'Haz clic en **Nuevo hilo**, arriba, y elige **Sincronizado** (IA en la nube) o **Modo Bóveda** (solo en este dispositivo). O di "crea un nuevo hilo" y lo hago yo.',
      remove:
        'En la pantalla principal, haz clic en **Archivar o eliminar** en la tarjeta del hilo (en el teléfono, mantén pulsada antes la tarjeta) y en **Eliminar permanentemente**. No se puede deshacer, y solo puedes hacerlo tú.',
      rename: 'Haz clic en el título, arriba en el hilo o en su tarjeta de la pantalla principal, y escribe otro.',
      knowledge:
        'Abre el hilo, haz clic en **Conocimiento** (el cerebro, arriba) y suelta allí el documento. Desde entonces la IA lo usa en sus respuestas.',
      coop: 'Abre el hilo, haz clic en el botón con dos personas, arriba, y en **Iniciar una nueva sesión CO-OP**: allí están el código y el enlace para invitar.',
      publish:
        'Abre el hilo y elige **Enlace público** en **Más acciones** (⋯). Quien tenga el enlace lee el hilo sin necesidad de cuenta.',
      modes:
        'El botón con el nombre del modelo, bajo el texto del prompt, elige el modo: **Texto** escribe y revisa, **Código** programa y muestra una vista previa, **Imagen** crea imágenes.',
    },
  },
  ru: {
    spoken: /\p{Script=Cyrillic}/gu,
    begins: 'Хорошо, сейчас сделаю.',
    done: 'Готово, всё сделано.',
    partly:
      'Часть сделана. Я всего лишь **демонстрационная модель** и этого не умею: «{rest}». С API в разделе **Настройки → ИИ** Консьерж выполнит просьбу целиком.',
    failed: 'Не получилось: причина указана на карточке действия. Потом попросите ещё раз.',
    waits: 'Нужен ваш клик: карточка показывает, что и куда попадёт. Затем нажмите **Выполнить**.',
    able: 'Я **демонстрационная модель** и работаю по правилам. Для настоящего разговора добавьте API в разделе **Настройки → ИИ**. Пока я выполняю простые просьбы, например:\n\n- Создай проект Поездка\n- Перемести тред Лиссабон в проект Поездка\n- Создай новый тред\n- Найди цены\n- Отправь промпт Привет\n- Открой настройки',
    how: {
      thread:
        'Нажмите **Новый тред** вверху и выберите **Синхронизированный** (ИИ в облаке) или **Режим сейфа** (только на этом устройстве). Или скажите «создай новый тред», и я сделаю это.',
      remove:
        'На главном экране нажмите **В архив или удалить** на карточке треда (на телефоне сначала удерживайте карточку), затем **Удалить навсегда**. Вернуть его нельзя, и сделать это можете только вы.',
      rename: 'Нажмите на название вверху треда или на его карточке на главном экране и напишите другое.',
      knowledge:
        'Откройте тред, нажмите **Знания** (мозг вверху) и перетащите туда документ. С этого момента ИИ использует его в ответах.',
      coop: 'Откройте тред, нажмите кнопку с двумя людьми вверху, затем **Начать новую сессию CO-OP**: там появятся код и ссылка для приглашения.',
      publish:
        'Откройте тред и выберите **Публичная ссылка** в меню **Другие действия** (⋯). Прочитать тред сможет любой, у кого есть ссылка, без аккаунта.',
      modes:
        'Кнопка с названием модели под текстом промпта выбирает режим: **Текст** пишет и проверяет, **Код** программирует и показывает предпросмотр, **Изображение** создаёт картинки.',
    },
  },
  zh: {
    spoken: /\p{Script=Han}/gu,
    begins: '好的，马上处理。',
    done: '好了，已经完成。',
    partly:
      '我完成了一部分。我只是**演示模型**，这件事做不了：“{rest}”。在**设置 → AI** 中添加 API 后，Concierge 就能完成整个请求。',
    failed: '没有成功：操作卡片上写明了原因。之后请再告诉我一次。',
    waits: '还需要你点击：卡片上写明了什么内容会发往哪里，然后点击**执行**。',
    able: '我是**演示模型**，按规则工作。想要真正的对话，请在**设置 → AI** 中添加 API。在此之前，我可以执行这样的简单请求：\n\n- 创建项目 旅行\n- 把话题 里斯本 移到项目 旅行\n- 创建新话题\n- 搜索 价格\n- 发送提示词 你好\n- 打开设置',
    how: {
      thread:
        '点击顶部的**新建话题**，选择**同步**（云端 AI）或**保险库模式**（仅在本设备）。也可以对我说“创建新话题”，由我来做。',
      remove:
        '在主屏幕的话题卡片上点击**归档或删除**（在手机上先长按卡片），再点击**永久删除**。删除后无法恢复，只有你自己能操作。',
      rename: '点击话题顶部或主屏幕卡片上的标题，然后写上新的标题。',
      knowledge: '打开话题，点击顶部的**知识库**（大脑图标），把文档拖到那里。之后 AI 回答时就会使用它。',
      coop: '打开话题，点击顶部带两个人的按钮，再点击**发起新的 CO-OP 会话**：那里有用于邀请的代码和链接。',
      publish: '打开话题，在**更多操作**（⋯）中选择**公共链接**。拥有链接的人无需账户即可阅读。',
      modes:
        '输入框下方带有模型名称的按钮用来选择模式：**文本**负责写作和审阅，**代码**负责编程并显示预览，**图像**负责生成图片。',
    },
  },
}

export type Replies = typeof REPLIES.pt
