// Lines as people type and paste them. They must be shown unchanged.

/** Must be unchanged in a person's message, in an answer and in a Markdown file. */
export const PLAIN_LINES = String.raw`
=SUM($B$2:$B$9)
=VLOOKUP(A2,Sheet2!$A$1:$D$99,3,FALSE)
=IF(B2="","",B2*C2*(1+$F$1))
=SUMPRODUCT($B$2:$B$9*$C$2:$C$9)
=A1&"*"&B1
=TEXT(A1,"#,##0.00")
把 =$A1*B$1*C1 往下拉
export PATH=$HOME/bin:$PATH
echo $PATH:$(pwd) && kill $$
cp \${A}/\${B} /tmp/\${B}
变量$a和$b，$x==$y
一杯 $5，两杯 $9，三杯 $12
US$100/HK$780，共享盘 C$ 和 D$
[ERROR]: ECONNREFUSED
[ERROR]: connect ECONNREFUSED 127.0.0.1:5432
[备注]: 明天上午十点开会
[1]: https://a.example/log
[2026-03-01 12:00:01] [WARN] retry 3/5
总价=单价*数量*折扣
2*3*4=24，3*(4+5)*6=162
长*宽*高 = 体积
按长*宽*高算，底*高再除以 2
纸箱 60厘米*40厘米*50厘米，底薪*1.2+提成*0.8
张*三和李*、王*先生，x**2+y**2
中奖：张**、李**
手机 138****8000 和 139****9000，A*算法和B*树
0.1*100%*2
C:\Users\lin\Desktop\报价.xlsx
D:\_build\*.log 和 E:\a\#1.txt
\\server\share\合同
C:\Users\Lin Xiao\.ssh\config
C:\Program Files (x86)\a_b\*.log
SELECT *, COUNT(*) FROM t
把 \\nas01\人事\_归档 映射成 Z:\
看 __init__.py 和 __main__
He __11__ to school, and __12__.
if __name__ == "__main__":
SELECT * FROM t WHERE a <> 'x' AND b >= 3;
src/**/*.ts,test/**/*.ts
git commit -m "fix: a_b_c" && git push
List<String> names = new ArrayList<>();
git clone <url> <folder>
联系 <姓名> 或 lin_x@example.com
snake_case_name 和 a_b*c_d
3~5天，10~20元
tel: +86 138-0000-0000
第2~3章、第5~6章
a < b && c > d || !e
{"a": [1, 2], "b": null}
价格 ￥99.00 (原价 ￥199.00)
2026-03-01 ~ 2026-03-05
`
  .replaceAll("\\$", "$")
  .trim()
  .split("\n");

/** Characters and spaces that have a meaning in Markdown, but not for a person who types or pastes them. */
export const TYPED_LINES = String.raw`
    return a + b
# 安装依赖
#!/bin/bash
#标签 ## 不是标题
  - name: build
	缩进	用制表符
姓名    部门    工号
> 原文如此
>>> print(1)
* 价格不含税
- 就这一条
2. 从第二条说起
1) 先打开
+ 新增的一行
-----
====
~~~谢谢~~~
*好* _好_ ~~旧~~ __好__
\n 和 \* 和 \\ 和 &nbsp; &lt;
grep 'a\(b\)\[c\]' 文件
<div class="a">x</div>
[x](y) 和 handlers[0](event) 和 ![]
| 不是表格 |
f(*args, **kw) 和 2**3**4
`
  .slice(1, -1)
  .split("\n");
