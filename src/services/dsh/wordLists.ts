// Finds the words to mask in a list, or in the names and data of the parties copied from a document. Titles,
// punctuation and line breaks separate words. Words that are common in every document are left out.

/**
 * Words that form titles with 人, 方, 者 or 单位 (收货人, 用工单位), or with a title of the next two tables (反诉原告).
 * Don't add words that are also given names, such as 建设: in 李建设律师, the title would then include 建设.
 */
const TITLE_STEMS = `
  被 副 申请 反诉 起诉 上诉 申诉 自诉 投诉 答辩 诉讼 仲裁 执行 协助 异议 复议 案外 代理 代表 辩护 见证 公证 鉴定 评估
  翻译 清算 破产 管理 举报 报案 被害 受害 侵权 嫌疑 犯罪 现场 监护 遗嘱 立遗嘱 遗产 赠与 受赠 抚养 扶养 赡养 联系 经办
  负责 控制 当事 介绍 担保 保证 连带 责任 赔偿 补偿 义务 权利 债权 债务 抵押 抵押权 质押 出质 质权 所有 所有权 使用
  专利权 著作权 商标权 出租 承租 转让 受让 出让 出卖 买受 购买 购房 收购 采购 供货 出借 借款 贷款 还款 委托 受托 发包
  承包 分包 转包 承揽 定作 托运 收货 发货 收件 寄件 保管 居间 中介 合伙 投资 融资 出资 代持 发起 创始 发行 持有 收款
  付款 汇款 出票 持票 保险 投保 受益 招标 投标 中标 拍卖 竞买 设计 施工 监理 咨询 服务 经营 劳务 劳动 用人 用工 派遣
  工作 财务 人事 项目 技术 业务 法律 实习 买卖 租赁 房屋 商品房 物业 工程 建设工程 股权 原审 一审 二审 再审 法定 指定
  授权 共同 实际 首席 有限 普通 执行事务 紧急 第一 第二 第三 民事 刑事 行政 附带`;
/** Behind a surname, these titles belong to the name: 张先生, 陈律师. */
const TITLES_BEHIND_SURNAMES = `
  先生 女士 副?总?经理 总监 副?主任 律师(?!事务所) 法官 检察官 医生 医师 老师 会计(?!师) 代表(?!处)`;
/** Other titles and labels. Each title separates words like a comma: 原告张三诉被告李四 gives 张三 and 李四. */
const TITLES = `
  原告 原告人(?!民) 被告 被告人(?!民) [甲乙丙丁买卖供需男女对我]方 死者 伤者 患者 证人 继承人 承运人 许可人 许可方
  合作方 建设单位 建设方 罪犯 同案犯 雇主 雇员 员工 车主 户主 业主(?!委员会) 供应商 经销商 开发商 审判长 审判员 书记员
  仲裁员 陪审员 检察员 法官助理 董事长? 监事 股东 学生 家长 司机 驾驶人 驾驶员 丈夫 妻子 配偶 前夫 前妻 老公 老婆 父亲
  母亲 爸爸 妈妈 爷爷 奶奶 儿子 女儿 长子 长女 次子 次女 子女 哥哥 姐姐 弟弟 妹妹 婚生子 婚生女
  [之其][妻夫父母子女兄弟姐妹] 夫妇 夫妻 姓名 户名 名称 全称 简称 以下简称 以下称 下称 曾用名 原名 化名 别名 又名 本名 真名
  笔名 网名 昵称 绰号 性别 出生于? 电话 手机 微信号? 身份证 护照 车牌号 地址 住址 住所地? 居住地 户籍地 户籍所在地
  营业场所 经营场所 调解员 签字 签名 签章 盖章 合同 金融借款合同 民间借贷 离婚 劳动争议 追索劳动报酬 机动车交通事故
  继承纠纷 纠纷 一案 判决书 裁定书 调解书 裁决书`;
/** Words that need no masking, alone or combined (合同金额). Longer names that contain them are masked: 远山公司. */
const COMMON = `
  男 女 人 员 物 该 人民 车辆 机动车 肇事 材料 主要 产品 核心 销售 共有 [汉回满藏壮苗彝侗瑶白傣黎]族 土家族 蒙古族
  维吾尔族 民族 日期 时间 年龄 籍贯 小学 初中 高中文化 中专 大专 大学 本科 学历 文化 职业 职务 岗位 部门 工资 入职 离职
  农民 工人 退休 无业 务工 职员 职工 老板 客户 局长 院长 校长 所长 厂长 组长 理事长 父子 母子 兄弟 姐妹 朋友 法人
  持股 公司 企业 单位 个体工商户 股份 号 证 书 状 号码 账号 卡号 税号 纳税人识别号 证件 执业 营业 执照 专利 车架 保单
  邮箱 邮编 传真 网址 通讯 送达 家庭 信用 代码 居民 公民 身份 统一 社会 注册 资本 认缴 实缴 成立 登记 机关 范围 期限
  类型 开户 开户行 银行 方式 权限 总 兼 案号 案由 开庭 地点 协议 编号 特别 产权 账户 涉案 签订 金额 人民币 万元 元 已付
  未付 合计 序号 摘要 备注 本金 利息 租金 用途 转账 面积 坐落 关系 性质 情况 事项 请求 依据 欠款 开发 标的 目标 本人
  双方 不详 同上 Tel Mobile Address`;
/** Returns a pattern for any word of the table. The words are sorted in reverse, so that 被告人 is tried before 被告. */
const anyOf = (table: string) => `(?:${table.trim().split(/\s+/).sort().reverse().join('|')})`;

/** Matches a title with the characters that may stand beside it: 及其法定代理人, 和实际控制人, 被告一李四, 保证人为张三. */
const createTitlePattern = (titles: string) =>
  new RegExp(
    [
      // In 马建和律师, 和 belongs to the name.
      String.raw`(?![和与及]${anyOf(TITLES_BEHIND_SURNAMES)}(?!\p{L}))`,
      `因?[和与及诉的]?其?${anyOf(TITLE_STEMS)}{0,4}`,
      `(?:${anyOf(TITLE_STEMS)}(?:人员?(?![民力])|方|者|单位)|${anyOf(titles)})`,
      '[一二三四五为]?',
    ].join(''),
    'gu',
  );
const TITLE = createTitlePattern(TITLES + TITLES_BEHIND_SURNAMES);
const ALWAYS_SEPARATING_TITLE = createTitlePattern(TITLES);
/** Matches a title that doesn't stand behind a surname. */
const SEPARATING_TITLE = new RegExp(
  String.raw`${TITLE.source}(?<!(?<!\p{L})\p{L}${anyOf(TITLES_BEHIND_SURNAMES)}(?!\p{L}))`,
  'gu',
);
/** Numbers of one or two digits are common, too: most of them only number a list. */
const COMMON_WORD = new RegExp(String.raw`${anyOf(TITLE_STEMS + COMMON)}|^\d{1,2}$`, 'gu');
/** A word consists of letters, digits and the punctuation in these examples. */
const WORD_PARTS = [
  // Letters, digits, and the punctuation inside names and addresses: 买买提·吐尔逊, 浙A·12345, a-b_c@163.com.
  String.raw`[\p{L}\p{M}\p{Nd}]|(?<=\p{L})[·•](?=\p{L})|(?<=\w)[-.@&'’_·•](?=\w)`,
  // Commas and spaces inside numbers, and the spaces around a house number: 50,000, 138 0013 8000, 建国路 88 号.
  String.raw`(?<=\d)[ ,](?=\d{3,4}(?!\d)|号)|(?<=\p{L}) (?=\d{1,4} 号)`,
  // Spaces and brackets inside names in Latin letters: Li Na, ABC (China) Co., Ltd.
  String.raw`(?<=[a-z])(?:\.,?| \([a-z ]+\))? (?=[a-z])|(?<=Ltd|Inc)\.`,
  // Brackets inside names of companies and case numbers: 远山（北京）有限公司, 远山中心（有限合伙）, （2024）京01民初1号.
  String.raw`[（(](?:\p{L}{2,6}|\d{4})[）)](?=\p{L})|[（(]\p{L}{2,4}合伙[）)]`,
];
const WORD = new RegExp(`(?:${WORD_PARTS.join('|')})+`, 'giu');

/** Returns each word once. If the words are joined by Chinese commas and passed in again, the result is the same. */
export function wordsOf(list: string | readonly string[]): string[] {
  const entries = [list].flat().flatMap((entry) => entry.split('，').map((part) => part.trim()));
  const text = entries
    .join('、')
    // Join characters that are spaced out: 张　三, 法 定 代 表 人.
    .replace(/(?<=(?<!\p{L})\p{Script=Han})[ \u00a0\u3000]+(?=\p{Script=Han}(?!\p{L}))/gu, '')
    // In 原告张先生, 原告 must go first: it would hide that 张 is a surname.
    .replace(ALWAYS_SEPARATING_TITLE, '、')
    .replace(SEPARATING_TITLE, '、')
    // Leave out 住 before an address, 系 before a name, 生 after a date, and 等 after a list: 张三、李四等5人.
    .replace(/(?<!\p{L})(?:[现均]?住|系)|(?<=\d日)生|等(?:.{0,3}人)?(?!\p{L})/gu, '、')
    // Separate the names in 张三诉远山公司 and in 远山公司和张三. But leave 诉讼.
    .replace(/(?<=\p{L}{2})诉(?!讼)(?=\p{L}{2})|以及|(?<=公司|[）)])[和与及]/gu, '、')
    // Elsewhere, 和, 与 and 及 separate only short names (张三和李四). Many names contain them: 上海与德贸易公司, 马建和.
    .replace(/(?<=(?<!\p{L})\p{L}{2,3})[和与及](?![和与及])(?=\p{L}{2,3}(?!\p{L}))/gu, '、')
    // Separate a long number from the characters beside it: 张三13800138000, 护照号E12345678.
    .replace(/(?<=\p{Script=Han})(?=[A-Z]?\d{7})|(?<=\d{7})(?=\p{Script=Han})/gu, '、');
  const words = [...new Set(text.match(WORD))].filter(
    (word) => word.replace(TITLE, '').replace(COMMON_WORD, '') !== '',
  );
  // A single character would be masked in every word of a document. So it counts only if it is an entry of its own.
  return words.filter((word) => word.length > 1 || entries.includes(word));
}
