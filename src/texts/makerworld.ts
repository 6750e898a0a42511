import { type Count, counted, grouped, type Texts } from "./wording.ts";

/** The MakerWorld plugin: signing in, searching, downloading and its queue. */
export const makerworld = {
  "makerworld.cmdLabel": ["MakerWorld: Open search panel", "MakerWorld: 打开搜索面板"],
  "makerworld.cmdDescription": [
    "Search and download 3D models from MakerWorld",
    "搜索并下载拓竹 MakerWorld 上的 3D 模型",
  ],
  "makerworld.headerBtnTitle": ["MakerWorld search and download", "MakerWorld 搜索与下载"],
  "makerworld.tabSearch": ["Search", "搜索"],
  "makerworld.tabQueue": ["Queue", "队列"],
  "makerworld.tabAuto": ["Auto", "自动"],
  "makerworld.loadingEllipsis": ["Loading…", "加载中…"],
  "makerworld.networkError": ["Network error", "网络错误"],

  // accounts
  "makerworld.regionGlobal": ["Global", "国际版"],
  "makerworld.regionChina": ["China", "中国区"],
  "makerworld.loginBtn": ["Sign in", "登录"],
  "makerworld.logoutBtn": ["Sign out", "退出"],
  "makerworld.logoutConfirmGlobal": [
    (account: string) => `Sign out of Global?\n${account}`,
    (account: string) => `退出国际版?\n${account}`,
  ],
  "makerworld.logoutConfirmChina": [
    (account: string) => `Sign out of China?\n${account}`,
    (account: string) => `退出中国区?\n${account}`,
  ],
  "makerworld.signInRequired": ["Sign in to your MakerWorld account first", "请先登录 MakerWorld 账号"],
  "makerworld.testProxyBtn": ["Test proxy", "测试代理"],
  "makerworld.detecting": ["Checking…", "检测中…"],
  "makerworld.proxyOk": [
    (country: string, ip: string) => `The proxy works (${country} ${ip})`,
    (country: string, ip: string) => `代理正常（${country} ${ip}）`,
  ],
  "makerworld.proxyNotUsed": [
    (ip: string) => `The proxy isn't used (China IP: ${ip})`,
    (ip: string) => `未走代理（中国 IP: ${ip}）`,
  ],
  "makerworld.detectFailed": [(reason: string) => `Check failed: ${reason}`, (reason: string) => `检测失败: ${reason}`],

  // sign-in form
  "makerworld.regionNoteGlobal": ["If Global can't be reached, you can set a proxy", "国际版如无法访问，可配置代理"],
  "makerworld.regionNoteChina": ["China accounts connect directly, without a proxy", "中国区账号直连，无需代理"],
  "makerworld.passwordLogin": ["Password", "密码登录"],
  "makerworld.smsLogin": ["Phone code", "手机验证码登录"],
  "makerworld.wechatUnavailable": [
    "WeChat sign-in isn't available: it isn't connected to the official authorization yet",
    "微信登录尚未接入官方授权回调，当前不可用",
  ],
  "makerworld.emailPlaceholder": ["Email address", "邮箱地址"],
  "makerworld.phonePlaceholder": ["Mainland China mobile number (11 digits)", "中国大陆手机号（11 位）"],
  "makerworld.passwordPlaceholder": ["Password", "密码"],
  "makerworld.showPassword": ["Show password", "显示密码"],
  "makerworld.proxyPlaceholder": ["Proxy address, e.g. http://127.0.0.1:7890", "代理地址 http://127.0.0.1:7890"],
  "makerworld.nextBtn": ["Next", "下一步"],
  "makerworld.backBtn": ["Back", "返回"],
  "makerworld.confirmLoginBtn": ["Confirm sign-in", "确认登录"],
  "makerworld.fillEmailPassword": ["Enter your email address and password", "请填写邮箱和密码"],
  "makerworld.loggingIn": ["Signing in…", "登录中…"],
  "makerworld.loginSuccess": ["Signed in", "登录成功"],
  "makerworld.loginSuccessBang": ["Signed in!", "登录成功！"],
  "makerworld.loginFailed": ["Sign-in failed", "登录失败"],
  "makerworld.useSmsLogin": [
    "China accounts need a code by SMS. Switch to “Phone code”.",
    "中国区需要短信验证，请切换到手机验证码登录",
  ],

  // codes by email and SMS
  "makerworld.enterCode": ["Enter the code", "请输入验证码"],
  "makerworld.enterCodeHint": ["Enter the 6-digit code from the email", "请输入邮件中的 6 位验证码"],
  "makerworld.enterSmsCodeHint": ["Enter the 6-digit code from the SMS", "请输入手机短信中的 6 位验证码"],
  "makerworld.verifying": ["Verifying…", "验证中…"],
  "makerworld.verifyFailed": ["Verification failed", "验证失败"],
  "makerworld.sendSms": ["Send SMS code", "发送短信验证码"],
  "makerworld.sendingSms": ["Sending the SMS. There is no need to click again.", "正在发送短信，请勿重复点击"],
  "makerworld.smsRetryIn": [
    (seconds: Count) => `Send again in ${grouped(seconds)} s`,
    (seconds: Count) => `请在 ${grouped(seconds)} 秒后重发`,
  ],
  "makerworld.smsCooldown": ["Wait until 60 seconds have passed, then try again", "请等待 60 秒重发间隔结束后再试"],
  "makerworld.invalidPhone": [
    "Enter a valid 11-digit mainland China mobile number",
    "请输入有效的 11 位中国大陆手机号",
  ],
  "makerworld.invalidSmsCode": ["Enter the 6-digit SMS code", "请输入 6 位数字短信验证码"],
  "makerworld.smsAlreadyReceived": ["I have the code, continue", "我已收到验证码，继续输入"],
  "makerworld.smsUnconfirmedReceived": [
    "It isn't confirmed that the SMS was sent. If you have this code, continue with it; don't send another one.",
    "发送回执未确认；如果你已收到本次验证码，可继续输入。请勿重复发送",
  ],
  "makerworld.smsSendFailed": [
    "It isn't confirmed that the SMS was sent. Try again later, or use the official sign-in page if a security check is needed.",
    "短信未确认发送成功，请稍后手动重试；如需安全验证，请使用官方登录页",
  ],
  "makerworld.smsVerifyFailed": [
    "Sign-in by SMS didn't work. Check the code, or complete the security check on the official sign-in page.",
    "短信登录未成功，请检查验证码或在官方登录页完成安全验证",
  ],

  // why a sign-in was refused
  "makerworld.authChallengeRequired": [
    "Sign-in isn't complete, or an extra security check is needed. Use the official sign-in page; no session was saved",
    "登录未完成或需要额外安全验证，请使用官方登录页；当前未保存登录会话",
  ],
  "makerworld.authRecoveryRequired": [
    "The sign-in session couldn't be restored, so sign-in has stopped. Check the secure storage of this computer before you sign in again.",
    "登录会话恢复失败，认证已停止。请勿继续登录，需检查本地安全存储",
  ],
  "makerworld.authReasonShape": ["Local check: unsupported structure of the answer", "本地校验：响应结构不受支持"],
  "makerworld.authReasonTypes": [
    "Local check: unexpected field types or validity period",
    "本地校验：字段类型或有效期不符合预期",
  ],
  "makerworld.authReasonUnknownFields": ["Local check: the answer has unknown fields", "本地校验：响应含未知字段"],
  "makerworld.authReasonRejected": ["Local check: the answer is marked as failed", "本地校验：响应含失败标记"],
  "makerworld.authReasonChallenge": [
    "Local check: the answer asks for extra verification",
    "本地校验：响应含额外验证标记",
  ],
  "makerworld.authReasonTokenMissing": ["Local check: no sign-in token", "本地校验：未提供登录令牌"],
  "makerworld.authReasonTokenInvalid": [
    "Local check: unexpected form of the sign-in token",
    "本地校验：登录令牌格式不符合预期",
  ],
  "makerworld.authReasonUnclassified": ["Local check: reason not known", "本地校验：原因尚未分类"],

  // verification on the website
  "makerworld.challengeRequired": [
    "MakerWorld asks for a verification (418), so further downloads have stopped. Complete it on the website, then retry by hand; there is no need to sign out.",
    "MakerWorld 要求验证（418），已停止后续下载。请在官网查看并自行完成验证，再手动重试；无需退出账号。",
  ],
  "makerworld.requestBlocked": [
    "MakerWorld refuses downloads for now (418), so further downloads have stopped. Try again later, or read the download requirements on the website; there is no need to sign out.",
    "MakerWorld 暂时拒绝下载请求（418），已停止后续下载。请稍后再试，或在官网查看下载要求；无需退出账号。",
  ],
  "makerworld.verificationReturnHint": [
    "Complete the verification that the website asks for. Then click the MakerWorld button at the top and “Return and retry”: only the current model is retried and the queue stays paused. Passing the website's check doesn't guarantee that downloads are allowed again.",
    "请自行完成官网要求的验证。之后点击顶部拓竹图标，再点“返回重试”，仅重试当前作品；不会自动继续队列，官网验证也不保证 API 已解除限制。",
  ],
  "makerworld.openVerificationWebsite": ["Open website to verify", "打开官网验证"],
  "makerworld.returnAndRetry": ["Return and retry", "返回重试"],
  "makerworld.retryLater": ["Try again later", "稍后再试"],
  "makerworld.verificationWebsiteUnavailable": [
    "The built-in browser can't be opened right now. Complete the verification later on this model's page of the website, then retry.",
    "暂时无法打开内置浏览器，请稍后从当前作品官网页完成验证后重试。",
  ],
  "makerworld.recoveryDownloadComplete": [
    "This model is done. The other queued downloads stay paused.",
    "当前作品已处理完成，其他排队任务保持暂停。",
  ],

  // search
  "makerworld.searchPlaceholder": ["Search MakerWorld models…", "搜索 MakerWorld 模型关键词…"],
  "makerworld.searching": ["Searching…", "搜索中…"],
  "makerworld.searchFailedPrefix": [
    (reason: string) => `Search failed: ${reason}`,
    (reason: string) => `搜索失败: ${reason}`,
  ],
  "makerworld.sort": ["Sort by", "排序方式"],
  "makerworld.sortLikeCount": ["Most popular", "热度排序"],
  "makerworld.sortPublishTime": ["Newest", "最新发布"],
  "makerworld.sortDownloadCount": ["Most downloaded", "下载最多"],
  "makerworld.hotListLabel": ["Hot lists:", "热门榜单："],
  "makerworld.hotLikeCount": ["Most liked", "热度榜"],
  "makerworld.hotDownloadCount": ["Most downloaded", "下载榜"],
  "makerworld.hotPublishTime": ["Newest", "最新发布"],
  "makerworld.resultsHeader": [
    (keyword: string, total: Count, page: Count, pages: Count) =>
      `“${keyword}”: ${counted(total, "result")} · Page ${grouped(page)}/${grouped(pages)}`,
    (keyword: string, total: Count, page: Count, pages: Count) =>
      `「${keyword}」共 ${grouped(total)} 个结果 · 第 ${grouped(page)}/${grouped(pages)} 页`,
  ],
  "makerworld.hotResultsHeader": [
    (list: string, total: Count, page: Count, pages: Count) =>
      `${list} · ${counted(total, "model")} · Page ${grouped(page)}/${grouped(pages)}`,
    (list: string, total: Count, page: Count, pages: Count) =>
      `${list} · 共 ${grouped(total)} 个 · 第 ${grouped(page)}/${grouped(pages)} 页`,
  ],
  "makerworld.pages": ["Pages", "页码"],
  "makerworld.previousPage": ["Previous page", "上一页"],
  "makerworld.nextPage": ["Next page", "下一页"],
  "makerworld.noResultsFound": ["No matching models found", "没有找到相关模型"],
  "makerworld.selectTitle": ["Select", "选择"],
  "makerworld.imageUnavailable": ["Cover not available right now", "封面暂不可用"],
  "makerworld.imageRetry": ["Click to load the cover again", "点击重试封面"],

  // downloads
  "makerworld.downloadToLibraryBtn": ["Download to library", "下载入库"],
  "makerworld.downloadSelectedPrefix": ["Download selected (", "下载选中 ("],
  "makerworld.batchDownloadingProgress": [
    (position: Count, total: Count) => `Downloading ${grouped(position)}/${grouped(total)}…`,
    (position: Count, total: Count) => `下载中 ${grouped(position)}/${grouped(total)}…`,
  ],
  "makerworld.downloading": ["Downloading…", "下载中…"],
  "makerworld.failedShort": ["Failed", "失败"],
  "makerworld.alreadyExists": ["Already exists", "已存在"],
  "makerworld.alreadyInLibrary": ["In library", "已入库"],
  "makerworld.retryMissing": ["Get missing profiles", "补下缺少的配置"],
  "makerworld.profilePartial": [
    (confirmed: Count, total: Count, missing: Count) =>
      `${grouped(confirmed)} of ${counted(total, "print profile")} in the library. You can download the other ${grouped(missing)} from the details.`,
    (confirmed: Count, total: Count, missing: Count) =>
      `已入库 ${grouped(confirmed)}/${grouped(total)} 个打印配置，还有 ${grouped(missing)} 个可在详情页补下。`,
  ],
  "makerworld.profileUnknown": [
    "It isn't certain that every print profile is in the library. Check the model's details.",
    "无法确认所有打印配置均已入库，请在模型详情中核对。",
  ],

  // queue
  "makerworld.queueEmpty": ["The queue is empty", "队列为空"],
  "makerworld.queueEmptyHint": [
    "The queue is empty. Add models from “Search” or “Auto”.",
    "队列为空，在「搜索」或「自动」选项卡中添加模型",
  ],
  "makerworld.queueStats": [
    (total: Count, done: Count, skipped: Count, failed: Count, waiting: Count) =>
      `${grouped(total)} in all · ${grouped(done)} done · ${grouped(skipped)} skipped · ${grouped(failed)} failed · ${grouped(waiting)} waiting`,
    (total: Count, done: Count, skipped: Count, failed: Count, waiting: Count) =>
      `共 ${grouped(total)} · 完成 ${grouped(done)} · 跳过 ${grouped(skipped)} · 失败 ${grouped(failed)} · 待下载 ${grouped(waiting)}`,
  ],
  "makerworld.pauseBtn": ["Pause", "暂停"],
  "makerworld.resumeBtn": ["Resume", "继续"],
  "makerworld.clearCompletedBtn": ["Clear completed", "清空已完成"],
  "makerworld.cancelPendingBtn": ["Cancel pending", "取消待下载"],
  "makerworld.status.pending": ["Waiting", "等待中"],
  "makerworld.status.running": ["Downloading…", "下载中…"],
  "makerworld.status.done": ["In library", "已入库"],
  "makerworld.status.failed": ["Failed", "失败"],
  "makerworld.status.skipped": ["Already exists", "已存在"],
  "makerworld.status.cancelled": ["Cancelled", "已取消"],
  "makerworld.srcFavorites": ["Favorites", "收藏"],
  "makerworld.srcHot": ["Hot list", "热门"],
  "makerworld.srcUpdate": ["Update", "更新"],

  // many models at once
  "makerworld.bulkDownloadTitle": ["Download everything for a keyword", "关键词全量下载"],
  "makerworld.bulkDownloadDesc": [
    "Searches for a keyword and adds all results to the download queue",
    "搜索关键词，将全部结果批量加入下载队列",
  ],
  "makerworld.bulkHint": [
    "The number on the right is the most that will be downloaded (100 by default, at most 1000)",
    "右侧数字 = 最多下载数量（默认 100，最多 1000）",
  ],
  "makerworld.keywordPlaceholder": ["Enter a keyword", "输入关键词"],
  "makerworld.pleaseEnterKeyword": ["Enter a keyword first", "请输入关键词"],
  "makerworld.maxDownloadTitle": ["Most models to download", "最多下载数量"],
  "makerworld.addToQueueBtn": ["Add to queue", "加入队列"],
  "makerworld.addedToQueueToast": [
    (keyword: string, added: Count) => `“${keyword}”: ${counted(added, "model")} added to the queue`,
    (keyword: string, added: Count) => `「${keyword}」已加入 ${grouped(added)} 个到队列`,
  ],
  "makerworld.syncFavTitle": ["Sync favorites", "同步收藏夹"],
  "makerworld.syncFavDesc": [
    "Brings the models that you liked or collected on MakerWorld into the library",
    "将 MakerWorld 上点赞/收藏的模型同步入库",
  ],
  "makerworld.syncFavBtn": ["Sync favorites now", "立即同步收藏"],
  "makerworld.gettingFavorites": ["Fetching favorites…", "获取收藏列表…"],
  "makerworld.noFavorites": ["No favorite models yet", "暂无收藏模型"],
  "makerworld.favSyncedToast": [
    (read: Count, added: Count) => `${counted(read, "favorite")}, ${grouped(added)} added to the queue`,
    (read: Count, added: Count) => `收藏 ${grouped(read)} 个，新加队列 ${grouped(added)} 个`,
  ],
  "makerworld.checkUpdatesTitle": ["Check for model updates", "检查模型更新"],
  "makerworld.checkUpdatesDesc": [
    "Checks whether the MakerWorld models in your library have new versions to download",
    "检测已入库的 MakerWorld 模型是否有新版本可下载",
  ],
  "makerworld.checkUpdatesBtn": ["Check for updates", "检查更新"],
  "makerworld.checkingUpdates": ["Checking…", "检查中…"],
  "makerworld.allUpToDate": ["All models are up to date", "所有模型已是最新版"],
  "makerworld.updatesFoundToast": [
    (found: Count, added: Count) => `${counted(found, "update")} found, ${grouped(added)} added to the queue`,
    (found: Count, added: Count) => `发现 ${grouped(found)} 个有更新，已加入队列 ${grouped(added)} 个`,
  ],
} satisfies Texts;
