// Finds the words to mask in a list, or in the names and data of the parties copied from a document. Titles,
// punctuation and line breaks separate words. Words that are common in every document are left out.

/** Titles and labels. They separate words like a comma: 原告张三诉被告李四 gives 张三 and 李四. */
const TITLES = `
  原告 被告 被告人 第三人(?!民) 上诉人 申请人 投诉人 答辩人 执行人 当事人 代理人 代表人 负责人 辩护人 被害人
  嫌疑人 受害人 证人 监护人 继承人 遗嘱人 联系人 经办人 管理人 控制人 权利人 义务人 债权人 债务人 担保人
  保证人 抵押人 出质人 甲方 乙方 丙方 丁方 买方 卖方 供方 需方 男方 女方 对方 出租人 承租人 出租方 承租方
  转让人 受让人 转让方 受让方 出卖人 买受人 出借人 借款人 贷款人 委托人 受托人 委托方 受托方 发包人 承包人
  发包方 承包方 承揽人 承运人 保险人 投保人 受益人 收款人 付款人 收件人 投资人 投资方 经营者 劳动者 死者 患者
  用人单位 工作单位 建设单位 施工单位 法官 审判长 审判员 书记员 律师(?!事务所) 董事长 经理 总监 主任 股东 学生
  家长 老师 医生 司机 驾驶人 驾驶员 先生 女士 丈夫 妻子 配偶 老公 老婆 父亲 母亲 爸爸 妈妈 儿子 女儿 长子 长女
  次子 次女 子女 婚生子 婚生女 曾用名 原名 绰号 电话 手机 微信号? 身份证 护照 车牌号 地址 住所地 户籍地 签字 签名 签章
  盖章 民间借贷 离婚 劳动争议 买卖合同 借款合同 金融借款合同 租赁合同 房屋租赁合同 物业服务合同 施工合同
  机动车交通事故责任 纠纷 一案 民事判决书 民事裁定书 之妻 之夫 之子 之女 之父 之母`;
/** Words that are never masked, neither alone nor joined (合同金额). Other words may contain them, such as 远山公司. */
const COMMON = `
  男 女 汉族 回族 满族 藏族 壮族 苗族 彝族 土家族 蒙古族 维吾尔族 性别 民族 出生 日期 时间 年龄 籍贯 学历 文化
  职业 职务 岗位 部门 工资 农民 无业 务工 职员 客户 业主 户主 车主 持股 执行 董事 监事 公司 有限 责任 合伙
  企业 单位 个体工商户 姓名 户名 名称 全称 简称 以下 下称 号码 账号 卡号 邮箱 信用 代码 居民 公民 身份 统一
  社会 注册 资本 成立 登记 机关 经营 范围 开户 开户行 开户银行 银行账号 法定 代表 授权 委托 共同 实际 紧急
  联系 方式 诉讼 总 副 兼 原审 一审 二审 再审 第一 第二 民事 刑事 案号 案由 开庭 地点 合同 协议 编号 签订 金额
  人民币 万元 元 已付 未付 合计 序号 摘要 备注 面积 坐落 关系 性质 情况 事项 请求 依据 借款 欠款 买卖 租赁
  房屋 劳动 服务 技术 开发 工程 项目 保险 债权 债务 股权 转让 本人 Tel Mobile Address`;
/** Returns a pattern for any word of the table. The words are sorted in reverse, so that 被告人 is tried before 被告. */
const anyOf = (table: string) => `(?:${table.trim().split(/\s+/).sort().reverse().join('|')})`;

/** A title, with the characters that may stand beside it: 被申请人, 及其家长, 被告一李四, 保证人为张三. */
const TITLE = new RegExp(`(?:被|及其)?${anyOf(TITLES)}[一二三四五为]?`, 'gu');
/** Matches a title that separates words. Behind a surname, some titles belong to the name: 张先生, 陈律师. */
const SEPARATING_TITLE = new RegExp(
  String.raw`${TITLE.source}(?<!(?<!\p{L})\p{L}(?:先生|女士|经理|主任|总监|律师|法官|医生|老师)(?!\p{L}))`,
  'gu',
);
/** Numbers of one or two digits are common, too: most of them only number a list. */
const COMMON_WORD = new RegExp(String.raw`${anyOf(COMMON)}|^\d{1,2}$`, 'gu');
/** A word consists of letters, digits and the punctuation in these examples. */
const WORD_PARTS = [
  // Letters, digits, and the punctuation inside names and addresses: 买买提·吐尔逊, 浙A·12345, a-b_c@163.com.
  String.raw`[\p{L}\p{M}\p{Nd}]|(?<=\p{L})[·•](?=\p{L})|(?<=\w)[-.@&'’_·•](?=\w)`,
  // Commas and spaces inside numbers, and the spaces around a house number: 50,000, 138 0013 8000, 建国路 88 号.
  String.raw`(?<=\d)[ ,](?=\d{3,4}(?!\d)|号)|(?<=\p{L}) (?=\d{1,4} 号)`,
  // Spaces and brackets inside names in Latin letters: Li Na, ABC (China) Co., Ltd.
  String.raw`(?<=[a-z])(?:\.,?| \([a-z]+\))? (?=[a-z])|(?<=Ltd|Inc)\.`,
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
    .replace(SEPARATING_TITLE, '、')
    // Leave out 住 before an address, 出生 after a date, and 等 after a list of names: 住北京市朝阳区, 张三、李四等5人.
    .replace(/(?<!\p{L})住|(?<=\d日)出?生|等(?:\d*人)?(?!\p{L})/gu, '、')
    // Separate names that are joined by 和, 与, 及 or 诉: 张三和李四. But not 李和平 or 上海与德贸易公司.
    .replace(/(?<=(?<!\p{L})\p{L}{2,3})[和与及诉](?=(?:\p{L}{2,3})?(?!\p{L}))/gu, '、')
    // Separate a long number from the characters beside it: 张三13800138000, 护照号E12345678.
    .replace(/(?<=\p{Script=Han})(?=[A-Z]?\d{7})|(?<=\d{7})(?=\p{Script=Han})/gu, '、');
  const words = [...new Set(text.match(WORD))].filter(
    (word) => word.replace(TITLE, '').replace(COMMON_WORD, '') !== '',
  );
  // A single character would be masked in every word of a document. So it counts only if it is an entry of its own.
  return words.filter((word) => word.length > 1 || entries.includes(word));
}
