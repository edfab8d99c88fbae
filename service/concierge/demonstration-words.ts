export type Language = 'pt' | 'en' | 'es' | 'ru' | 'zh'

/** What the demonstration model says to somebody who asks the concierge. */
export interface Said {
  /** Words that tell the language, where its letters don't. */
  spoken: RegExp
  /** It begins to do something. */
  begins: string
  done: string
  /** It did what it could of a longer request. `{rest}` is what it couldn't, in the person's words. */
  partly: string
  failed: string
  /** It understood nothing else, and shows what it follows. */
  able: string
  /** Answers to the questions that the page itself suggests, by what they are about. */
  how: Record<'thread' | 'knowledge' | 'coop' | 'publish' | 'modes', string>
}

export const SAID: Record<Language, Said> = {
  pt: {
    spoken: /\b(?:como|crie|cria|uma|abra|mova|pasta|para|você|não|busque)\b/i,
    begins: 'Certo, é para já.',
    done: 'Pronto, está feito.',
    partly:
      'Fiz uma parte. Isto eu não sei fazer, pois sou só o **modelo de demonstração**: "{rest}". Com uma API em **Configurações → IA**, o Concierge faz o pedido inteiro.',
    failed: 'Não deu certo: veja o motivo no cartão da ação e peça de novo.',
    able: 'Sou o **modelo de demonstração**, que trabalha por regras. Para conversar de verdade, adicione uma API em **Configurações → IA**. Até lá, sigo pedidos simples como estes:\n\n- Crie uma pasta Viagem\n- Mova a thread Lisboa para a pasta Viagem\n- Crie uma nova thread\n- Busque preços\n- Envie o prompt Olá\n- Abra as configurações',
    how: {
      thread:
        'Clique em **Nova thread**, no topo, e escolha **Sincronizada** (IA na nuvem) ou **Modo Cofre** (só neste aparelho). Se quiser, peça "crie uma nova thread" e eu faço.',
      knowledge:
        'Abra a thread, clique em **Conhecimento** (o cérebro, no topo) e solte o documento ali. A IA passa a usá-lo nas respostas.',
      coop: 'Abra a thread e clique no botão com duas pessoas, no topo: ele inicia a sessão e dá o código e o link para convidar.',
      publish:
        'Abra a thread e, em **Mais ações** (⋯), escolha **Link público**. Quem tiver o link lê a thread, sem precisar de conta.',
      modes:
        'O primeiro botão sob o campo de prompt escolhe o modo: **Texto** escreve e revisa, **Código** programa e mostra uma prévia, **Imagem** cria imagens.',
    },
  },
  en: {
    spoken: /\b(?:how|the|create|make|open|move|folder|please|put|search|send|what)\b/i,
    begins: 'Sure, right away.',
    done: 'There you go, all done.',
    partly:
      'I did a part of it. I\'m only the **demonstration model** and can\'t do this: "{rest}". With an API under **Settings → AI**, the Concierge does all of it.',
    failed: "That didn't work: the action's card says why. Ask me again afterwards.",
    able: "I'm the **demonstration model**, which works by rules. For a real conversation, add an API under **Settings → AI**. Until then I follow plain requests like these:\n\n- Create a folder called Trip\n- Move the thread Lisbon to the folder Trip\n- Create a new thread\n- Search for prices\n- Send the prompt Hello\n- Open the settings",
    how: {
      thread:
        'Click **New thread** at the top and choose **Synced** (AI in the cloud) or **Vault Mode** (on this device only). Or say "create a new thread", and I\'ll do it.',
      knowledge:
        'Open the thread, click **Knowledge** (the brain at the top) and drop the document there. From then on the AI uses it in its answers.',
      coop: 'Open the thread and click the button with two people at the top: it starts the session and gives you the code and the link to invite with.',
      publish:
        'Open the thread and choose **Public link** under **More actions** (⋯). Whoever has the link can read the thread without an account.',
      modes:
        'The first button under the prompt box chooses the mode: **Text** writes and reviews, **Code** programs and shows a preview, **Image** makes pictures.',
    },
  },
  es: {
    spoken: /\b(?:cómo|crea|una|abre|mueve|carpeta|busca|envía|qué|un|el)\b/i,
    begins: 'Claro, enseguida.',
    done: 'Listo, ya está hecho.',
    partly:
      'Hice una parte. Esto no lo sé hacer, porque solo soy el **modelo de demostración**: "{rest}". Con una API en **Configuración → IA**, el Concierge hace todo lo que pides.',
    failed: 'No funcionó: la tarjeta de la acción dice por qué. Después, pídemelo de nuevo.',
    able: 'Soy el **modelo de demostración**, que trabaja por reglas. Para conversar de verdad, añade una API en **Configuración → IA**. Mientras tanto sigo pedidos sencillos como estos:\n\n- Crea una carpeta Viaje\n- Mueve el hilo Lisboa a la carpeta Viaje\n- Crea un nuevo hilo\n- Busca precios\n- Envía el prompt Hola\n- Abre la configuración',
    how: {
      thread:
        'Haz clic en **Nuevo hilo**, arriba, y elige **Sincronizada** (IA en la nube) o **Modo Bóveda** (solo en este dispositivo). O di "crea un nuevo hilo" y lo hago yo.',
      knowledge:
        'Abre el hilo, haz clic en **Conocimiento** (el cerebro, arriba) y suelta allí el documento. Desde entonces la IA lo usa en sus respuestas.',
      coop: 'Abre el hilo y haz clic en el botón con dos personas, arriba: inicia la sesión y te da el código y el enlace para invitar.',
      publish:
        'Abre el hilo y elige **Enlace público** en **Más acciones** (⋯). Quien tenga el enlace lee el hilo sin necesidad de cuenta.',
      modes:
        'El primer botón bajo el campo del prompt elige el modo: **Texto** escribe y revisa, **Código** programa y muestra una vista previa, **Imagen** crea imágenes.',
    },
  },
  ru: {
    spoken: /\p{Script=Cyrillic}/u,
    begins: 'Хорошо, сейчас сделаю.',
    done: 'Готово, всё сделано.',
    partly:
      'Часть сделана. Я всего лишь **демонстрационная модель** и этого не умею: «{rest}». С API в разделе **Настройки → ИИ** Консьерж выполнит просьбу целиком.',
    failed: 'Не получилось: причина указана на карточке действия. Потом попросите ещё раз.',
    able: 'Я **демонстрационная модель** и работаю по правилам. Для настоящего разговора добавьте API в разделе **Настройки → ИИ**. Пока я выполняю простые просьбы, например:\n\n- Создай папку Поездка\n- Перемести тред Лиссабон в папку Поездка\n- Создай новый тред\n- Найди цены\n- Отправь промпт Привет\n- Открой настройки',
    how: {
      thread:
        'Нажмите **Новый тред** вверху и выберите **Синхронизированная** (ИИ в облаке) или **Режим сейфа** (только на этом устройстве). Или скажите «создай новый тред», и я сделаю это.',
      knowledge:
        'Откройте тред, нажмите **Знания** (мозг вверху) и перетащите туда документ. С этого момента ИИ использует его в ответах.',
      coop: 'Откройте тред и нажмите кнопку с двумя людьми вверху: она начнёт сессию и даст код и ссылку для приглашения.',
      publish:
        'Откройте тред и выберите **Публичная ссылка** в меню **Другие действия** (⋯). Прочитать тред сможет любой, у кого есть ссылка, без учётной записи.',
      modes:
        'Первая кнопка под полем промпта выбирает режим: **Текст** пишет и проверяет, **Код** программирует и показывает предпросмотр, **Изображение** создаёт картинки.',
    },
  },
  zh: {
    spoken: /\p{Script=Han}/u,
    begins: '好的，马上处理。',
    done: '好了，已经完成。',
    partly:
      '我完成了一部分。我只是**演示模型**，这件事做不了：“{rest}”。在**设置 → AI** 中添加 API 后，Concierge 就能完成整个请求。',
    failed: '没有成功：操作卡片上写明了原因。之后请再告诉我一次。',
    able: '我是**演示模型**，按规则工作。想要真正的对话，请在**设置 → AI** 中添加 API。在此之前，我可以执行这样的简单请求：\n\n- 创建文件夹 旅行\n- 把话题 里斯本 移到文件夹 旅行\n- 创建新话题\n- 搜索 价格\n- 发送提示 你好\n- 打开设置',
    how: {
      thread:
        '点击顶部的**新建话题**，选择**同步**（云端 AI）或**保险库模式**（仅在本设备）。也可以对我说“创建新话题”，由我来做。',
      knowledge: '打开话题，点击顶部的**知识**（大脑图标），把文档拖到那里。之后 AI 回答时就会使用它。',
      coop: '打开话题，点击顶部带两个人的按钮：它会开始会话，并给出用于邀请的代码和链接。',
      publish: '打开话题，在**更多操作**（⋯）中选择**公共链接**。拥有链接的人无需账户即可阅读。',
      modes:
        '提示框下方的第一个按钮用来选择模式：**文本**负责写作和审阅，**代码**负责编程并显示预览，**图片**负责生成图片。',
    },
  },
}
